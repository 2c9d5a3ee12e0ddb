// Two renderers draw the same scene; only the time that the page's own thread spends counts. `crowds.js` says what
// stands in the scene; add a crowd there for one more figure.
import { DirectionalLight, Engine, FreeCamera, HemisphericLight, Scene, Vector3 } from "korvale";
import * as three from "three";
import { median } from "../median.mjs";
import { crowds } from "./crowds.js";

function makeCanvas(size = 64) {
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = size;
	return canvas;
}

function openReference(crowd, count) {
	const canvas = makeCanvas();
	const renderer = new three.WebGLRenderer({ canvas });
	const scene = new three.Scene();
	const camera = new three.PerspectiveCamera(60, 1, 1, 1000);
	camera.position.z = 150;
	scene.add(new three.DirectionalLight(), new three.HemisphereLight());
	const step = crowd.reference(scene, count);
	return { scene, step, context: renderer.getContext(), draw: () => renderer.render(scene, camera), end: () => renderer.dispose() };
}

async function openOurs(crowd, count, size) {
	const canvas = makeCanvas(size);
	const engine = new Engine(canvas);
	await engine.initialize();
	const scene = new Scene(engine);
	new FreeCamera("camera", new Vector3(0, 0, -150), scene).maxZ = 1000;
	new DirectionalLight("sun", new Vector3(0, -1, 0.2), scene);
	new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
	const step = crowd.ours(scene, count);
	// As the render loop does it.
	const draw = () => {
		engine.beginFrame();
		scene.render();
		engine.endFrame();
	};
	return { scene, step, context: canvas.getContext("webgl2"), draw, end: () => engine.dispose() };
}

/** Milliseconds of the main thread; with `isWhole`, until the card has finished. */
function drawOnce({ step, context, draw }, frame, isWhole = false) {
	const start = performance.now();
	step(frame);
	draw();
	const time = performance.now() - start;
	// Wait for the card: what it is behind must not count in the next turn.
	context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));
	return isWhole ? performance.now() - start : time;
}

/** Both by turns, so that a busy moment of the machine hits both. Gives our time in theirs, and both in milliseconds. */
window.compare = async (name, count, frames = 40) => {
	return compareSides([openReference(crowds[name], count), await openOurs(crowds[name], count)], frames);
};

/** The same scene without shadows and with them. */
window.compareShadows = async (name, count, frames = 20) => {
	const sides = [await openOurs(crowds[name], count, 512), await openOurs(crowds[name], count, 512)];
	sides[0].scene.shadowsEnabled = false;
	return compareSides(sides, frames, true);
};

async function compareSides(sides, frames, areWhole) {
	const times = sides.map(() => []);
	for (let frame = -5; frame < frames; frame++) {
		for (const [index, side] of sides.entries()) {
			const time = drawOnce(side, frame, areWhole);
			if (frame >= 0) {
				times[index].push(time);
			}
		}
		await new Promise((resolve) => setTimeout(resolve));
	}
	for (const { end } of sides) {
		end();
	}
	const [reference, ours] = times.map(median);
	return { ratio: ours / reference, reference, ours };
}

/** The longest pause while a model comes into a scene that is drawn all the time: in frames, as the browser runs them. */
window.compareArrival = async (name, count) => {
	const longest = [[], []];
	for (let round = 0; round < 5; round++) {
		const sides = [openReference(crowds.boxes, 1000), await openOurs(crowds.boxes, 1000)];
		for (const [index, side] of sides.entries()) {
			for (let frame = 0; frame < 5; frame++) {
				drawOnce(side, frame);
			}
			const times = [];
			for (let frame = 0; frame < 30; frame++) {
				const start = performance.now();
				if (frame === 5) {
					crowds[name][index === 0 ? "reference" : "ours"](side.scene, count);
				}
				times.push(performance.now() - start + drawOnce(side, frame));
				await new Promise((resolve) => setTimeout(resolve));
			}
			longest[index].push(Math.max(...times));
			side.end();
		}
	}
	const [reference, ours] = longest.map(median);
	return { ratio: ours / reference, reference, ours };
};
