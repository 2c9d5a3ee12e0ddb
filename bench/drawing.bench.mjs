// What a picture of many separate boxes costs the page, against the WebGL library's classic renderer.
import { createServer } from "node:http";
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { importTypescript } from "../scripts/run-typescript.mjs";

export default async function benchDrawing(report) {
	const { outputFiles } = await build({
		entryPoints: ["bench/drawing/page.js"],
		bundle: true,
		format: "esm",
		write: false,
		logLevel: "error",
	});
	const server = createServer((request, response) => {
		const isScript = request.url === "/script.js";
		response.writeHead(200, { "content-type": isScript ? "text/javascript" : "text/html" });
		response.end(isScript ? outputFiles[0].text : '<!doctype html><script type="module" src="/script.js"></script>');
	});
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	const { findChromium, testBrowserFlags } = await importTypescript("tests/support/chromium.ts");
	const browser = await chromium.launch({ executablePath: findChromium(), args: testBrowserFlags });
	try {
		const page = await browser.newPage();
		await page.goto(`http://127.0.0.1:${server.address().port}/`);
		report("a picture of 10,000 boxes, 1 % of them moving", await page.evaluate(() => window.compare(10_000)), 0.5);
		report("a picture of 1,000 boxes", await page.evaluate(() => window.compare(1_000)), 1);
	} finally {
		await browser.close();
		server.close();
	}
}
