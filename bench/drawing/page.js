// Two renderers draw the same crowd of boxes; only the time that the page's own thread spends counts.
import { DirectionalLight, Engine, FreeCamera, HemisphericLight, MeshBuilder, PBRMaterial, Scene, Vector3 } from "korvale";
import * as three from "three";

const materialCount = 20;

function makePlaces(count) {
	const side = Math.ceil(Math.cbrt(count));
	const place = (index) => [index % side, Math.floor(index / side) % side, Math.floor(index / side / side)];
	return Array.from({ length: count }, (_, index) => place(index).map((value) => (value - side / 2) * 3));
}

function makeCanvas() {
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = 64;
	return canvas;
}

function openReference(places) {
	const renderer = new three.WebGLRenderer({ canvas: makeCanvas() });
	const scene = new three.Scene();
	const camera = new three.PerspectiveCamera(60, 1, 1, 1000);
	camera.position.z = 150;
	scene.add(new three.DirectionalLight(), new three.HemisphereLight());
	const geometry = new three.BoxGeometry(1, 1, 1);
	const materials = Array.from({ length: materialCount }, (_, index) => new three.MeshStandardMaterial({ color: index * 0x0a0b0c }));
	const boxes = places.map(([x, y, z], index) => {
		const box = new three.Mesh(geometry, materials[index % materialCount]);
		box.position.set(x, y, z);
		scene.add(box);
		return box;
	});
	return { boxes, context: renderer.getContext(), draw: () => renderer.render(scene, camera), end: () => renderer.dispose() };
}

async function openOurs(places) {
	const canvas = makeCanvas();
	const engine = new Engine(canvas);
	await engine.initialize();
	const scene = new Scene(engine);
	new FreeCamera("camera", new Vector3(0, 0, -150), scene).maxZ = 1000;
	new DirectionalLight("sun", new Vector3(0, -1, 0.2), scene);
	new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
	const materials = Array.from({ length: materialCount }, (_, index) => {
		const material = new PBRMaterial(`${index}`, scene);
		material.metallic = 0;
		material.albedoColor.set(index / materialCount, 0.5, 0.5);
		return material;
	});
	const boxes = places.map(([x, y, z], index) => {
		const box = MeshBuilder.CreateBox(`${index}`, { size: 1 }, scene);
		box.material = materials[index % materialCount];
		box.position.set(x, y, z);
		return box;
	});
	return { boxes, context: canvas.getContext("webgl2"), draw: () => scene.render(), end: () => engine.dispose() };
}

const median = (values) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)];

/** Both by turns, so that a busy moment of the machine hits both. One box in a hundred moves. */
window.compare = async (count) => {
	const places = makePlaces(count);
	const sides = [openReference(places), await openOurs(places)];
	const times = sides.map(() => []);
	for (let frame = -5; frame < 40; frame++) {
		for (const [index, { boxes, context, draw }] of sides.entries()) {
			const start = performance.now();
			for (let moved = 0; moved < count; moved += 100) {
				boxes[moved].position.y += Math.sin(frame);
			}
			draw();
			if (frame >= 0) {
				times[index].push(performance.now() - start);
			}
			// Wait for the card: what it is behind must not count in the next turn.
			context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));
		}
		await new Promise((resolve) => setTimeout(resolve));
	}
	for (const { end } of sides) {
		end();
	}
	return median(times[1]) / median(times[0]);
};
