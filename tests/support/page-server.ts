import { rm } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { chromium } from "playwright-core";
import { createServer } from "vite";
import type { TestProject } from "vitest/node";
import { findChromium, testBrowserFlags } from "./chromium.ts";

const top = fileURLToPath(new URL("../..", import.meta.url));

declare module "vitest" {
	export interface ProvidedContext {
		pageServer: string;
		browserEndpoint: string;
	}
}

/** One module server and one browser for all page tests of a run; see `openTestPage`. */
export default async function startPageServer(project: TestProject) {
	// A folder of its own, so that several test runs can stand side by side.
	const cacheDir = join(top, `node_modules/.vite-tests-${process.pid}`);
	const server = await createServer({
		configFile: false,
		root: top,
		plugins: [react(), tailwindcss()],
		cacheDir,
		server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
		// All that the pages import is bundled before the first one opens: a bundle made later breaks pages that are open.
		optimizeDeps: { entries: ["src/**/*.page.{ts,tsx}", "packages/*/src/**/*.page.ts"], include: ["react/jsx-dev-runtime", "parse-exr"] },
		logLevel: "error",
		appType: "custom",
	});
	server.middlewares.use((request, response, next) => {
		if (request.url !== "/@test-page") {
			return next();
		}
		response.setHeader("content-type", "text/html");
		response.end('<!doctype html><html><body style="margin:0"><div id="root"></div></body></html>');
	});
	await server.listen();
	const browser = await chromium.launchServer({ executablePath: findChromium(), headless: true, args: testBrowserFlags });

	project.provide("pageServer", server.resolvedUrls?.local[0] ?? "");
	project.provide("browserEndpoint", browser.wsEndpoint());
	return async () => {
		await browser.close();
		await server.close();
		await rm(cacheDir, { recursive: true, force: true });
	};
}
