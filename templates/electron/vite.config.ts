import { spawn } from "node:child_process";
import { createRequire } from "node:module";
import { defineConfig, type Plugin } from "vite";

/** Opens the game's window. Without the program, which is fetched when the packages are installed, a browser shows the game. */
function openWindow(address: string): void {
	try {
		const program: string = createRequire(import.meta.url)("electron");
		const window = spawn(program, ["."], { stdio: "inherit", env: { ...process.env, GAME_ADDRESS: address } });
		window.once("error", (error) => console.log(`  The window could not be opened: ${error.message}`));
		process.once("exit", () => window.kill());
	} catch {
		console.log("  Electron is not installed. Open the game in a browser.");
	}
}

const showGame: Plugin = {
	name: "show-game",
	configureServer(server) {
		const printUrls = server.printUrls.bind(server);
		server.printUrls = () => {
			printUrls();
			openWindow(server.resolvedUrls!.local[0]!);
			// The editor opens the game in a browser as soon as it reads this.
			console.log("  Ready");
		};
	},
};

export default defineConfig({
	// As in the editor, imports may use the `paths` of tsconfig.json.
	resolve: { tsconfigPaths: true },
	plugins: [showGame],
	// They find their workers beside themselves.
	optimizeDeps: { exclude: ["korvale", "korvale-addons", "korvale-gui", "korvale-loaders", "korvale-materials", "korvale-editor-tools"] },
	build: { target: "es2022", chunkSizeWarningLimit: 4000 },
});
