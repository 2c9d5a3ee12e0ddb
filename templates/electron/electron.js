// The window of the game. While it is being developed it shows the server of `npm run dev`, later the files of `npm run build`.
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { app, BrowserWindow, Menu, net, protocol } from "electron";

const built = fileURLToPath(new URL("dist", import.meta.url));

protocol.registerSchemesAsPrivileged([{ scheme: "game", privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true } }]);

app.whenReady().then(() => {
	protocol.handle("game", ({ url }) => net.fetch(pathToFileURL(join(built, decodeURIComponent(new URL(url).pathname))).href));
	// Electron's own menu has keys that belong to the game: Ctrl+W closes the window of whoever crouches and walks. On macOS they are others.
	if (!process.env.GAME_ADDRESS && process.platform !== "darwin") {
		Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: "View", submenu: [{ role: "togglefullscreen" }] }]));
	}
	const window = new BrowserWindow({ width: 1280, height: 720 });
	window.setMenuBarVisibility(false);
	window.loadURL(process.env.GAME_ADDRESS ?? "game://files/index.html");
	process.send?.("shown");
});

app.on("window-all-closed", () => app.quit());
