// What a frame with many Gaussian splats takes while the camera turns, against the WebGL library's own object for splats.
import { withPage } from "./drawing/with-page.mjs";

/**
 * Both sides draw the same cloud: `spot` places splat number index, and a scale of 0.3 on one side
 * is a covariance of 0.3 * 0.3 = 0.09 on the other. Ours takes 32 bytes a splat, six floats in
 * bytes 0 to 23 and eight single bytes after them. The count must divide evenly by the parts:
 * 200,000 in 4 parts gives 50,000 each, so splat 10 of part 1 is number 50,010. Each capture
 * leaves the scene before it joins the compound, so that it isn't also there on its own.
 */
const pageScript = `
	import { Engine, FreeCamera, GaussianSplattingCompoundMesh, GaussianSplattingMesh, Scene, Vector3 } from "korvale";
	import { Color, PerspectiveCamera, Scene as PlainScene, WebGPURenderer } from "three/webgpu";
	import { GaussianSplat } from "three/addons/objects/GaussianSplat.js";
	import { createGaussianSplatGeometry } from "three/addons/utils/GaussianSplatUtils.js";

	const size = 256;
	const makeCanvas = () => Object.assign(document.createElement("canvas"), { width: size, height: size });
	const spot = (index) => [Math.sin(index) * 50, Math.cos(index * 1.7) * 50, Math.sin(index * 2.3) * 50];

	async function openOurs(count, parts) {
		const canvas = makeCanvas();
		const engine = new Engine(canvas);
		await engine.initialize();
		const scene = new Scene(engine);
		const camera = new FreeCamera("camera", new Vector3(0, 0, -150), scene);
		const compound = new GaussianSplattingCompoundMesh("all", scene);
		for (let part = 0; part < parts; part++) {
			const bytes = new Uint8Array((count / parts) * 32);
			for (let index = 0; index < count / parts; index++) {
				new Float32Array(bytes.buffer, index * 32, 6).set([...spot(part * (count / parts) + index), 0.3, 0.3, 0.3]);
				bytes.set([200, 100, 50, 255, 255, 128, 128, 128], index * 32 + 24);
			}
			const capture = new GaussianSplattingMesh("capture", scene);
			capture.updateData(bytes);
			scene.removeMesh(capture);
			compound.addPart(capture);
		}
		return {
			context: canvas.getContext("webgl2"),
			draw(angle) {
				camera.position.set(Math.sin(angle) * 150, 0, -Math.cos(angle) * 150);
				camera.setTarget(Vector3.Zero());
				engine.beginFrame();
				scene.render();
				engine.endFrame();
			},
		};
	}

	async function openReference(count) {
		const canvas = makeCanvas();
		const renderer = new WebGPURenderer({ canvas, forceWebGL: true });
		renderer.setSize(size, size, false);
		await renderer.init();
		const scene = new PlainScene();
		scene.background = new Color(0.2, 0.2, 0.3);
		const camera = new PerspectiveCamera(45, 1, 1, 1000);
		const [positions, covariances, colors] = [new Float32Array(count * 3), new Float32Array(count * 6), new Uint8Array(count * 4)];
		for (let index = 0; index < count; index++) {
			positions.set(spot(index), index * 3);
			covariances.set([0.09, 0, 0, 0.09, 0, 0.09], index * 6);
			colors.set([200, 100, 50, 255], index * 4);
		}
		scene.add(new GaussianSplat(createGaussianSplatGeometry(positions, covariances, colors)));
		return {
			context: canvas.getContext("webgl2"),
			draw(angle) {
				camera.position.set(Math.sin(angle) * 150, 0, Math.cos(angle) * 150);
				camera.lookAt(0, 0, 0);
				renderer.render(scene, camera);
			},
		};
	}

	window.compare = async (count, parts) => {
		const sides = [await openReference(count), await openOurs(count, parts)];
		const times = [[], []];
		for (let frame = -3; frame < 9; frame++) {
			for (const [index, { context, draw }] of sides.entries()) {
				const start = performance.now();
				draw(frame * 0.2);
				context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));
				if (frame >= 0) {
					times[index].push(performance.now() - start);
				}
			}
			await new Promise((resolve) => setTimeout(resolve));
		}
		return times.map((all) => all.sort((a, b) => a - b)[4]);
	};
`;

/**
 * Each frame turns the camera by 0.2 radians, so the order of the splats keeps changing. Reading
 * one pixel back after drawing makes the page wait until the graphics work is done; without it
 * only the issuing of commands would be timed. Three frames warm up uncounted, and of the nine
 * counted ones the fifth in order of time, the median, is returned.
 */
export default function benchCaptures(report) {
	// The script has no file of its own, so its imports are resolved from the working directory;
	// the bench has to be started where these packages can be found.
	return withPage({ stdin: { contents: pageScript, resolveDir: process.cwd() } }, async (page) => {
		// The times come in the order of `sides` in the page, the reference first.
		const [reference, ours] = await page.evaluate(() => window.compare(200_000, 4));
		report("a frame with 200,000 splats in four parts, the camera turning", ours / reference, 1.5);
	});
}
