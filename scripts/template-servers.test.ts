import { resolve } from "node:path";
import { createServer } from "vite";
import { expect, onTestFinished, test } from "vitest";

// That of solidjs has the same line, and plug-ins that aren't installed here.
test.each(["vanillajs", "electron"])(
	"the server of a game made with %s doesn't hold its scenes, which Windows couldn't rename",
	async (template) => {
		const root = resolve("templates/shared");
		const server = await createServer({
			root,
			configFile: resolve("templates", template, "vite.config.ts"),
			cacheDir: resolve("build/template-servers"),
			optimizeDeps: { noDiscovery: true },
			server: { middlewareMode: true },
			logLevel: "silent",
		});
		onTestFinished(() => server.close());
		const listWatched = () => Object.keys(server.watcher.getWatched());
		// The last folder that it finds.
		await expect.poll(listWatched).toContain(resolve(root, "src/scripts"));
		expect(listWatched().filter((folder) => folder.includes(".scene"))).toEqual([]);
	},
);
