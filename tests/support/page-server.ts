import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { chromium } from "playwright-core";
import { build } from "vite";
import type { TestProject } from "vitest/node";
import { serveFile } from "../../packages/desktop-shell/src/main/http/serve-file.ts";
import { findChromium, testBrowserFlags } from "./chromium.ts";

const top = fileURLToPath(new URL("../..", import.meta.url)).replace(/\/$/, "");

declare module "vitest" {
	export interface ProvidedContext {
		pageServer: string;
		browserEndpoints: string[];
	}
}

/** Readable, since what fails is told by its call stack. */
function buildPages(folder: string) {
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

/** Answers built files as the application does, and fixtures by their paths in this repository. */
async function servePages(folder: string) {
	const server = createServer((request, response) => {
		const { url = "/" } = request;
		if (url === "/") {
			response.setHeader("content-type", "text/html");
			response.end('<!doctype html><html><body style="margin:0"><div id="root"></div></body></html>');
			return;
		}
		request.url = `${existsSync(join(folder, url)) ? folder : top}${url}`;
		void serveFile(request, response, { applicationFolder: folder, checkFile: async () => {} });
	});
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	return server;
}

/**
 * All page modules are built once for a run; see `openTestPage`. Each worker has a browser of its own: a browser makes the
 * shaders of all its pages one after the other.
 */
export default async function startPageServer(project: TestProject) {
	const folder = await mkdtemp(join(tmpdir(), "korvale-pages-"));
	await buildPages(folder);
	const server = await servePages(folder);
	const launches = Array.from({ length: project.config.maxWorkers }, () =>
		chromium.launchServer({ executablePath: findChromium(), headless: true, args: testBrowserFlags }),
	);
	const browsers = await Promise.all(launches);
	project.provide("pageServer", `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
	project.provide(
		"browserEndpoints",
		browsers.map((browser) => browser.wsEndpoint()),
	);
	return async () => {
		await Promise.all(browsers.map((browser) => browser.close()));
		server.closeAllConnections();
		server.close();
		await rm(folder, { recursive: true, force: true });
	};
}
