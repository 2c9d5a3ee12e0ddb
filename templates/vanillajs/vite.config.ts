import { defineConfig, type Plugin } from "vite";

/** The editor opens the game in a browser as soon as it reads this. */
const sayReady: Plugin = {
	name: "say-ready",
	configureServer(server) {
		const printUrls = server.printUrls.bind(server);
		server.printUrls = () => {
			printUrls();
			console.log("  Ready");
		};
	},
};

export default defineConfig({
	// As in the editor, imports may use the `paths` of tsconfig.json.
	resolve: { tsconfigPaths: true },
	// The built game runs in any folder of a web server.
	base: "./",
	plugins: [sayReady],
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
