import { existsSync } from "node:fs";

/** Browsers load none of the game's code from files. */
const fileNotice = `if (location.protocol === "file:") document.body.textContent = "This game needs a web server: browsers don't start games from files."`;

const hasPages = existsSync(new URL("src/pages", import.meta.url));

export default defineNuxtConfig({
	compatibilityDate: "2026-01-01",
	srcDir: "src",
	telemetry: false,
	devtools: { enabled: false },
	// One page has no data to share with others.
	experimental: { payloadExtraction: false },
	app: {
		// A single page runs in any folder of a web server. Several, in src/pages, need to know it: "/games/first/", for example.
		baseURL: "/",
		cdnURL: hasPages ? "" : "./",
		head: {
			title: "My game",
			link: [{ rel: "icon", href: "data:," }],
			script: [{ innerHTML: fileNotice, tagPosition: "bodyClose" }],
		},
	},
	vite: {
		// Saved games may name classes. Short names would be others in the next build.
		esbuild: { keepNames: true },
		// They find their workers beside themselves.
		optimizeDeps: { exclude: ["korvale", "korvale-addons", "korvale-gui", "korvale-loaders", "korvale-materials", "korvale-editor-tools"] },
	},
	hooks: {
		// The editor opens the game in a browser as soon as it reads this.
		"build:done": () => console.log("Ready"),
	},
});
