import { rm } from "node:fs/promises";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { chromium } from "playwright-core";
import { build, preview } from "vite";
import { importTypescript } from "../../scripts/run-typescript.mjs";

// Other pages get a clock that counts tenths of milliseconds, too coarse for a small scene.
const headers = { "cross-origin-opener-policy": "same-origin", "cross-origin-embedder-policy": "require-corp" };

/** Runs `measure` on a page of `bench/<name>`, built with parts of the editor as the application is. It is given the page's folder. */
export async function withBuiltPage(name, viewport, measure) {
	const folder = join(process.cwd(), `node_modules/.cache/bench-${name}-${process.pid}`);
	const quiet = { configFile: false, logLevel: "error" };
	await build({
		...quiet,
		root: join(process.cwd(), "bench", name),
		plugins: [react(), tailwindcss()],
		worker: { format: "es", rolldownOptions: { external: ["node:module", "fs", "path", "crypto"] } },
		build: { outDir: folder, emptyOutDir: true, target: "chrome130", chunkSizeWarningLimit: Number.POSITIVE_INFINITY },
		define: { "process.env.NODE_ENV": '"production"' },
	});
	const server = await preview({ ...quiet, root: folder, build: { outDir: folder }, preview: { port: 0, host: "127.0.0.1", headers } });
	const { findChromium, testBrowserFlags } = await importTypescript("tests/support/chromium.ts");
	const browser = await chromium.launch({ executablePath: findChromium(), args: testBrowserFlags });
	try {
		const page = await browser.newPage({ viewport });
		page.on("pageerror", (error) => console.error(`The page of "${name}" failed: ${error.stack}`));
		await page.goto(server.resolvedUrls.local[0]);
		await measure(page, folder);
	} finally {
		await browser.close();
		await server.close();
		await rm(folder, { recursive: true, force: true });
	}
}
