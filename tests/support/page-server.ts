/*
 * Builds the test pages once into a temporary folder and gives browsers and files to the test
 * workers over one local HTTP server. The start function builds first, then listens, and hands the
 * address to the tests as `pageServer`. A request for `/browser/<number>` starts or finds that
 * worker's browser and answers with its WebSocket address; `/` gives the empty page, and other
 * paths are files. The function that is returned undoes all of this at the end.
 */
import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { type BrowserServer, chromium } from "playwright-core";
import { build } from "vite";
import type { TestProject } from "vitest/node";
import { serveFile } from "../../packages/desktop-shell/src/main/http/serve-file.ts";
import { findChromium, testBrowserFlags } from "./chromium.ts";

/**
 * Without the slash at its end, since request paths that begin with one are appended to it.
 */
const top = fileURLToPath(new URL("../..", import.meta.url)).replace(/\/$/, "");

declare module "vitest" {
	export interface ProvidedContext {
		pageServer: string;
	}
}

/** Readable, since what fails is told by its call stack. */
function buildPages(folder: string) {
	// The entry has no hash in its name, so tests can ask for `/pages.js`, and its signature is
	// kept strictly, so that they can import `pages` from it.
	return build({
		configFile: false,
		root: top,
		base: "./",
		publicDir: false,
		plugins: [react(), tailwindcss()],
		logLevel: "error",
		build: {
			outDir: folder,
			target: "chrome130",
			modulePreload: { polyfill: false },
			assetsInlineLimit: 0,
			minify: false,
			reportCompressedSize: false,
			rolldownOptions: {
				input: { pages: join(top, "tests/support/pages.ts") },
				preserveEntrySignatures: "strict",
				external: ["node:module"],
				output: { entryFileNames: "[name].js", keepNames: true },
			},
		},
		worker: { format: "es", rolldownOptions: { external: ["node:module", "fs", "path", "crypto"] } },
	});
}

const page = '<!doctype html><html><body style="margin:0"><div id="root"></div></body></html>';

/**
 * All page modules are built once for a run; see `openTestPage`. Files are served as the application does it, and fixtures by
 * their paths in this repository. Each worker asks for a browser of its own: a browser makes the shaders of all its pages one
 * after the other.
 */
export default async function startPageServer(project: TestProject) {
	const folder = await mkdtemp(join(tmpdir(), "korvale-pages-"));
	await buildPages(folder);
	const browsers = new Map<string, Promise<BrowserServer>>();
	const findBrowser = (worker: string) => {
		// The promise is kept and not the browser: a second request during the launch gets the
		// same one.
		const browser =
			browsers.get(worker) ?? chromium.launchServer({ executablePath: findChromium(), headless: true, args: testBrowserFlags });
		browsers.set(worker, browser);
		return browser;
	};
	const server = createServer(async (request, response) => {
		const { url = "/" } = request;
		// `/browser/3` gives "3"; any other path leaves `worker` undefined.
		const [, worker] = /^\/browser\/(\d+)$/.exec(url) ?? [];
		if (worker) {
			response.end((await findBrowser(worker)).wsEndpoint());
		} else if (url === "/") {
			response.setHeader("content-type", "text/html");
			response.end(page);
		} else {
			// What was built goes before the repository: `/pages.js` comes from the temporary
			// folder, and a path that isn't there is looked up below `top`.
			request.url = `${existsSync(join(folder, url)) ? folder : top}${url}`;
			await serveFile(request, response, { isOwn: () => false, checkFile: async () => {}, mayRun: () => true });
		}
	});
	// Port 0 lets the system choose a free one, which is known only once the server listens.
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	project.provide("pageServer", `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
	return async () => {
		await Promise.all([...browsers.values()].map(async (browser) => (await browser).close()));
		// Connections that are kept alive would hold up the closing of the server.
		server.closeAllConnections();
		server.close();
		await rm(folder, { recursive: true, force: true });
	};
}
