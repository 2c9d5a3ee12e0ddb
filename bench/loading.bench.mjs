// What it takes to load a model of 50 MB, against the WebGL library's own loader on the same page.
import { createServer } from "node:http";
import { build } from "esbuild";
import { chromium } from "playwright-core";
import { importTypescript } from "../scripts/run-typescript.mjs";
import { makeLargeGlb } from "./models/large-glb.mjs";

async function bundlePage() {
	const { outputFiles } = await build({
		stdin: {
			contents: `
				import { ImportMeshAsync, NullEngine, Scene } from "korvale";
				import "korvale-loaders";
				import { GLTFLoader } from "three/examples/jsm/loaders/GLTFLoader.js";
				window.loadOurs = async () => {
					const scene = new Scene(new NullEngine());
					const { meshes } = await ImportMeshAsync("/model.glb", scene);
					await Promise.all(scene.textures.map((texture) => new Promise((resolve) =>
						texture.isReady() ? resolve() : texture.onLoadObservable.addOnce(resolve))));
					scene.getEngine().dispose();
					return meshes.length;
				};
				window.loadTheirs = async () => (await new GLTFLoader().loadAsync("/model.glb")).scene.children.length;
			`,
			resolveDir: process.cwd(),
		},
		bundle: true,
		format: "esm",
		write: false,
		external: ["../draw/index.ts", "node:module"],
		logLevel: "error",
	});
	return outputFiles[0].text;
}

const median = (values) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)];

export default async function benchLoading(report) {
	const [model, script] = await Promise.all([makeLargeGlb(50), bundlePage()]);
	const answers = {
		"/": ["text/html", '<!doctype html><script type="module" src="/script.js"></script>'],
		"/script.js": ["text/javascript", script],
		"/model.glb": ["model/gltf-binary", model],
	};
	const server = createServer((request, response) => {
		const [type, body] = answers[request.url] ?? ["text/plain", ""];
		response.writeHead(200, { "content-type": type, "cache-control": "no-store" }).end(body);
	});
	await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
	const { findChromium, testBrowserFlags } = await importTypescript("tests/support/chromium.ts");
	const browser = await chromium.launch({ executablePath: findChromium(), args: testBrowserFlags });
	try {
		const page = await browser.newPage();
		await page.goto(`http://127.0.0.1:${server.address().port}/`);
		const times = { loadOurs: [], loadTheirs: [] };
		for (let round = -1; round < 9; round++) {
			for (const name of Object.keys(times)) {
				const time = await page.evaluate(async (name) => {
					const start = performance.now();
					await window[name]();
					return performance.now() - start;
				}, name);
				if (round >= 0) {
					times[name].push(time);
				}
			}
		}
		report(`a model of ${Math.round(model.length / 1024 / 1024)} MB`, median(times.loadOurs) / median(times.loadTheirs), 1.5);
	} finally {
		await browser.close();
		server.close();
	}
}
