import { createServer } from "node:http";
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { importTypescript } from "../../scripts/run-typescript.mjs";

/** Runs `measure` on a page with a script of its own. `source`: what the bundler takes, a file or a text. */
export async function withPage(source, measure) {
	const { outputFiles } = await build({
		...source,
		bundle: true,
		// Asked for in Node only.
		external: ["node:*"],
		format: "esm",
		write: false,
		logLevel: "error",
	});
	const server = createServer((request, response) => {
		const isScript = request.url === "/script.js";
		response.writeHead(200, {
			"content-type": isScript ? "text/javascript" : "text/html",
			// Other pages get a clock that counts tenths of milliseconds, too coarse for a small scene.
			"cross-origin-opener-policy": "same-origin",
			"cross-origin-embedder-policy": "require-corp",
		});
		response.end(isScript ? outputFiles[0].text : '<!doctype html><script type="module" src="/script.js"></script>');
	});
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	const { findChromium, testBrowserFlags } = await importTypescript("tests/support/chromium.ts");
	const browser = await chromium.launch({ executablePath: findChromium(), args: testBrowserFlags });
	try {
		const page = await browser.newPage();
		await page.goto(`http://127.0.0.1:${server.address().port}/`);
		await measure(page);
	} finally {
		await browser.close();
		server.close();
	}
}
