// What it takes to load a model of 50 MB, against the WebGL library's own loader on the same page.
import { withPage } from "./drawing/with-page.mjs";
import { median } from "./median.mjs";
import { makeLargeGlb } from "./models/large-glb.mjs";

/**
 * Runs in the page. The names on the window must match the keys of `times` below. The import can
 * be done before its textures are, so loadOurs also waits for those not yet ready; otherwise its
 * time would leave out work that the other loader includes.
 */
const contents = `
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
`;

export default async function benchLoading(report) {
	const model = await makeLargeGlb(50);
	const measure = async (page) => {
		const times = { loadOurs: [], loadTheirs: [] };
		// Round -1 is a warm-up for both loaders, which leaves nine times each.
		for (let round = -1; round < 9; round++) {
			for (const name of Object.keys(times)) {
				const time = await page.evaluate(async (name) => {
					// The clock runs within the page, so the way between Node.js and the browser
					// isn't counted.
					const start = performance.now();
					await window[name]();
					return performance.now() - start;
				}, name);
				if (round >= 0) {
					times[name].push(time);
				}
			}
		}
		// The title gives the true size: 52,428,800 bytes make 50 MB.
		report(`a model of ${Math.round(model.length / 1024 / 1024)} MB`, median(times.loadOurs) / median(times.loadTheirs), 1.5);
	};
	await withPage({ stdin: { contents, resolveDir: process.cwd() } }, measure, { "/model.glb": ["model/gltf-binary", model] });
}
