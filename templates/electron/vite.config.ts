import { spawn } from "node:child_process";
import { createRequire } from "node:module";
import { defineConfig, type Plugin } from "vite";

/**
 * Opens the game's window, which ends the server when it is closed. Answers whether it is there: without the program, which is fetched
 * when the packages are installed, a browser shows the game.
 */
function openWindow(address: string): Promise<boolean> {
	return new Promise((resolve) => {
		try {
			const program: string = createRequire(import.meta.url)("electron");
			const env = { ...process.env, GAME_ADDRESS: address };
			const window = spawn(program, ["."], { stdio: ["inherit", "inherit", "inherit", "ipc"], env });
			window.once("message", () => resolve(true));
			window.once("error", (error) => {
				console.log(`  The window could not be opened: ${error.message}`);
				resolve(false);
			});
			window.once("exit", (code) => (code === 0 ? process.exit() : resolve(false)));
			process.once("exit", () => window.kill());
		} catch {
			console.log("  Electron is not installed. Open the game in a browser.");
			resolve(false);
		}
	});
}

const showGame: Plugin = {
	name: "show-game",
	configureServer(server) {
		const printUrls = server.printUrls.bind(server);
		server.printUrls = async () => {
			if (await openWindow(server.resolvedUrls!.local[0]!)) {
				// The editor reads this, and opens no browser.
				console.log("  The game has its own window.");
			}
			printUrls();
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
	// On Windows, the editor couldn't rename scenes whose folders are watched. No code imports from there.
	server: { watch: { ignored: ["**/*.scene/**"] } },
	build: {
		target: "es2022",
		chunkSizeWarningLimit: 4000,
		// Saved games may name classes. Short names would be others in the next build.
		// Further pages are named beside `output`: input: ["index.html", "about.html"].
		rolldownOptions: { output: { keepNames: true } },
	},
});
