import { createServer } from "node:http";
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { importTypescript } from "../../scripts/run-typescript.mjs";

/** Bundles code for a page. `source`: a file or a text, as options of the bundler. */
export async function bundle(source) {
	const { outputFiles } = await build({
		...source,
		bundle: true,
		// Only imported in Node.
		external: ["node:*"],
		format: "esm",
		write: false,
		logLevel: "error",
	});
	return outputFiles[0].text;
}

/** Runs `measure` on a page with this script. `files`: URL → type and content of further files that the page loads. */
export async function withPage(source, measure, files = {}) {
	const answers = {
		"/": ["text/html", '<!doctype html><script type="module" src="/script.js"></script>'],
		"/script.js": ["text/javascript", await bundle(source)],
		...files,
	};
	const server = createServer((request, response) => {
		const [type, body] = answers[request.url] ?? ["text/plain", ""];
		response.writeHead(200, {
			"content-type": type,
			"content-length": Buffer.byteLength(body),
			"cache-control": "no-store",
			// Other pages get a clock that counts tenths of milliseconds, too coarse for a small scene.
			"cross-origin-opener-policy": "same-origin",
			"cross-origin-embedder-policy": "require-corp",
		});
		response.end(body);
	});
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	const { findChromium, testBrowserFlags } = await importTypescript("tests/support/chromium.ts");
	const browser = await chromium.launch({ executablePath: findChromium(), args: testBrowserFlags });
	try {
		const page = await browser.newPage();
		await page.goto(`http://127.0.0.1:${server.address().port}/`);
		await measure(page, browser);
	} finally {
		await browser.close();
		server.close();
	}
}
