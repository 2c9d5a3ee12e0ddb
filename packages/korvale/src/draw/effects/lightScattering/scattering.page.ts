// A bright sphere before a dark sky, and a post that can stand before it.

import { Color3, FreeCamera, MeshBuilder, Scene, StandardMaterial, Vector3, VolumetricLightScatteringPostProcess } from "../../../index.ts";
import { compareImages, openTestEngine, type TestEngine } from "../../testEngine.page.ts";

const [width, height] = [128, 128];

/**
 * With lighting off the emissive colour alone shows, so the scene needs no lamp: white makes the
 * source, black a silhouette.
 */
function glowing(scene: Scene, color: Color3): StandardMaterial {
	const material = new StandardMaterial("glowing", scene);
	material.disableLighting = true;
	material.emissiveColor = color;
	return material;
}

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	// When opening fails, the former engine stays and the caller gets false.
	testEngine = opened ?? testEngine;
	return opened !== null;
}

export async function sendRays() {
	const { engine, read } = testEngine;
	const scene = new Scene(engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	camera.minZ = 0.1;
	const sphere = MeshBuilder.CreateSphere("ball", { diameter: 2, segments: 16 }, scene);
	sphere.material = glowing(scene, new Color3(1, 1, 1));
	const post = MeshBuilder.CreateBox("post", { width: 0.6, height: 1, depth: 0.2 }, scene);
	post.material = glowing(scene, new Color3(0, 0, 0));
	// At a height of 30 the post is out of view until it is needed.
	post.position.set(0, 30, -2);

	/** Beside the sphere and above it, each far from its outline. */
	const measure = async () => {
		const pixels = await read(scene);
		// Reads the red channel, which suffices for gray light: side is column 96 of row 64, so
		// byte (64 * 128 + 96) * 4 = 33152.
		const at = (x: number, y: number) => pixels[(Math.round(y * height) * width + Math.round(x * width)) * 4]!;
		return { side: at(0.75, 0.5), top: at(0.5, 0.25) };
	};
	const off = await measure();
	const rays = new VolumetricLightScatteringPostProcess("rays", camera, sphere);
	const on = await measure();
	// The post now spans heights 0.3 to 1.3 in front of the sphere's upper part, so the rays
	// upward suffer and those to the side hardly do.
	post.position.y = 0.8;
	const cut = await measure();
	post.position.y = 30;

	/** Each value with another one: how much the image changes. */
	const changes: Record<string, number> = {};
	const first = await read(scene);
	const values = { exposure: 1, decay: 0.9, weight: 1.5, density: 0.4, invert: true, useCustomMeshPosition: true, mesh: null };
	// Set once for the whole loop: it has to differ from the sphere's place at 0, or switching
	// useCustomMeshPosition on would change nothing.
	rays.customMeshPosition.set(2, 0, 0);
	for (const [name, value] of Object.entries(values)) {
		const previous = rays[name as keyof typeof values];
		Object.assign(rays, { [name]: value });
		changes[name] = compareImages(first, await read(scene));
		// Each value goes back before the next one is tried, so every difference from the first
		// image has a single cause.
		Object.assign(rays, { [name]: previous });
	}
	changes["nothing"] = compareImages(first, await read(scene));
	// The camera still looks towards positive z, so from here the sphere at 0 lies behind it.
	camera.position.z = 10;
	const behind = await measure();
	engine.dispose();
	return { off, on, cut, behind, changes };
}
