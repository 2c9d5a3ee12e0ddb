// What a camera's effects cost: the page's own time, whole frames against the WebGL library's own effects, and the frames
// while somebody drags a value.
import { createServer } from "node:http";
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { importTypescript } from "../scripts/run-typescript.mjs";

const figures = [
	{ figure: "the page's time for 2,000 meshes with all effects, against none", run: "comparePageTime", limit: 1.6 },
	{ figure: "a whole frame of 640 x 360, against the library's own effects", run: "compareFrames", limit: 1.3 },
	{ figure: "slowest frame while a value is dragged, against the median", run: "dragValues", limit: 3 },
	{ figure: "first frame after a switch back to a camera, against the median", run: "switchCameras", limit: 3 },
];

export default async function benchEffects(report) {
	const { outputFiles } = await build({
		entryPoints: ["bench/effects/page.js"],
		bundle: true,
		// Asked for in Node only.
		external: ["node:*"],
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
		for (const { figure, run, limit } of figures) {
			const page = await browser.newPage();
			await page.goto(`http://127.0.0.1:${server.address().port}/`);
			await page.waitForFunction(() => window.ready);
			report(figure, await page.evaluate((name) => window[name](), run), limit);
			await page.close();
		}
	} finally {
		await browser.close();
		server.close();
	}
}
