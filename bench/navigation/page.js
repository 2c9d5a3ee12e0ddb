/*
 * Compares the time of a frame with a navigation mesh shown over the ground to that of a frame
 * without. Two levels are opened, each with its own canvas and engine, and differ only in the
 * overlay. Opening one gives back a function that draws a frame and returns its milliseconds. The
 * comparison calls both in turn and divides the medians.
 */
import {
	DirectionalLight,
	Engine,
	FreeCamera,
	HemisphericLight,
	Mesh,
	MeshBuilder,
	PBRMaterial,
	Scene,
	ShadowGenerator,
	Vector3,
	VertexData,
} from "korvale";
import { createOverlayMaterial, navMeshColor } from "../../src/editor/layout/navmesh/overlay-material.ts";
import { median } from "../median.mjs";

/** A hilly country with boxes all over it, in the light of a sun that throws shadows. */
async function openLevel(country, overlay) {
	const canvas = document.createElement("canvas");
	[canvas.width, canvas.height] = [640, 360];
	const engine = new Engine(canvas);
	await engine.initialize();
	const scene = new Scene(engine);
	const camera = new FreeCamera("camera", new Vector3(0, 1500, -5000), scene);
	camera.setTarget(Vector3.Zero());
	camera.maxZ = 20_000;
	new HemisphericLight("sky", Vector3.Up(), scene);
	const shadows = new ShadowGenerator(1024, new DirectionalLight("sun", new Vector3(-0.4, -1, 0.3), scene));
	const addMesh = ({ positions, indices }) => {
		const mesh = new Mesh("mesh", scene);
		const data = Object.assign(new VertexData(), { positions: Float32Array.from(positions), indices: Uint32Array.from(indices) });
		data.normals = new Float32Array(positions.length);
		VertexData.ComputeNormals(data.positions, data.indices, data.normals);
		data.applyToMesh(mesh);
		return mesh;
	};
	const material = new PBRMaterial("earth", scene);
	const ground = addMesh(country);
	Object.assign(ground, { material, receiveShadows: true });
	for (let index = 0; index < 300; index++) {
		const box = MeshBuilder.CreateBox("box", { size: 100 }, scene);
		// Twenty boxes in each of 15 rows: number 45 is in column 5 of row 2, at x -2000 and z
		// -2500.
		box.position.set(((index % 20) - 10) * 400, 80, (Math.floor(index / 20) - 7) * 500);
		Object.assign(box, { material, receiveShadows: true });
		shadows.addShadowCaster(box);
	}
	if (overlay) {
		addMesh(overlay).material = createOverlayMaterial(scene, "overlay", navMeshColor, 0.35);
	}
	// Waits until the scene is ready, so that getting it ready does not count as drawing.
	await scene.whenReadyAsync();
	// A canvas gives the same context again once it has one, so this must come after the engine
	// has started.
	const context = canvas.getContext("webgl2");
	return (frame) => {
		camera.position.x = frame;
		const start = performance.now();
		engine.beginFrame();
		scene.render();
		engine.endFrame();
		// Reading a pixel back waits for the graphics card, so its work is part of the time.
		context.readPixels(0, 0, 1, 1, context.RGBA, context.UNSIGNED_BYTE, new Uint8Array(4));
		return performance.now() - start;
	};
}

/** Whole frames with the overlay, in those without; by turns, so that a busy moment of the machine hits both. */
window.compareFrames = async (country, overlay) => {
	const sides = [await openLevel(country, null), await openLevel(country, overlay)];
	const times = [[], []];
	// The ten frames below zero warm both levels up and are not counted.
	for (let frame = -10; frame < 60; frame++) {
		for (const [index, draw] of sides.entries()) {
			const time = draw(frame);
			if (frame >= 0) {
				times[index].push(time);
			}
		}
		await new Promise((resolve) => setTimeout(resolve));
	}
	return median(times[1]) / median(times[0]);
};
