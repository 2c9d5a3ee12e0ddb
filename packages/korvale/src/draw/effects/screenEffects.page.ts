// Small scenes for the effects that read the screen. Each function draws some frames and tells what is in parts of them.

import type { WebGPURenderer } from "three/webgpu";
import {
	Bone,
	Camera,
	Color3,
	type Engine,
	FreeCamera,
	HemisphericLight,
	Layer,
	type Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	MotionBlurPostProcess,
	PBRMaterial,
	RawTexture,
	Scene,
	Skeleton,
	Sprite,
	SpriteManager,
	SSAO2RenderingPipeline,
	SSRRenderingPipeline,
	StandardMaterial,
	TAARenderingPipeline,
	Vector3,
} from "../../index.ts";
import { openTestEngine, resetGpu, type TestEngine } from "../testEngine.page.ts";

const [width, height] = [128, 96];

type Pixels = Uint8ClampedArray;
type Color = [red: number, green: number, blue: number];
/** In pixels from the top left corner. */
type Part = [left: number, top: number, right: number, bottom: number];

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	if (opened) {
		testEngine = opened;
	}
	return opened !== null;
}

/** The average colour of a part of the image. */
function colorOf(pixels: Pixels, [left, top, right, bottom]: Part): Color {
	const sum: Color = [0, 0, 0];
	for (let y = top; y < bottom; y++) {
		for (let x = left; x < right; x++) {
			for (let channel = 0; channel < 3; channel++) {
				sum[channel]! += pixels[(y * width + x) * 4 + channel]!;
			}
		}
	}
	const count = (right - left) * (bottom - top);
	return sum.map((value) => Math.round(value / count)) as Color;
}

const gray = (pixels: Pixels, part: Part) => Math.round(colorOf(pixels, part).reduce((sum, value) => sum + value) / 3);

/** How a scene is looked at. */
export interface View {
	isOrthographic?: boolean;
	hasLogarithmicDepth?: boolean;
}

/** A floor under a wide sky, seen from above at an angle. */
function openScene({ isOrthographic, hasLogarithmicDepth }: View = {}) {
	const scene = new Scene(testEngine.engine as Engine);
	scene.clearColor.set(0.2, 0.4, 0.8, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 120, -300), scene);
	camera.minZ = 1;
	camera.maxZ = 10_000;
	camera.fov = 0.8;
	camera.setTarget(new Vector3(0, 40, 0));
	if (isOrthographic) {
		camera.mode = Camera.ORTHOGRAPHIC_CAMERA;
		[camera.orthoLeft, camera.orthoRight, camera.orthoBottom, camera.orthoTop] = [-180, 180, -135, 135];
	}
	const light = new HemisphericLight("light", new Vector3(0, 1, 0), scene);
	light.groundColor = new Color3(0.8, 0.8, 0.8);
	light.specular = new Color3(0, 0, 0); // polished floors are to mirror boxes only
	const floor = MeshBuilder.CreateGround("floor", { width: 600, height: 600 }, scene);
	floor.material = diffuse(scene, 0.6, 0.6, 0.6);
	if (hasLogarithmicDepth) {
		floor.material.useLogarithmicDepth = true;
	}
	return { scene, camera, floor };
}

function diffuse(scene: Scene, red: number, green: number, blue: number): StandardMaterial {
	const material = new StandardMaterial("matt", scene);
	material.diffuseColor = new Color3(red, green, blue);
	material.specularColor = new Color3(0, 0, 0);
	return material;
}

function box(scene: Scene, size: number, at: [number, number, number], color: [number, number, number]): Mesh {
	const mesh = MeshBuilder.CreateBox("box", { size }, scene);
	mesh.position.set(...at);
	mesh.material = diffuse(scene, ...color);
	return mesh;
}

/** The last of some frames in a row. */
async function draw(scene: Scene, frames = 1): Promise<Pixels> {
	let pixels = await testEngine.read(scene);
	for (let index = 1; index < frames; index++) {
		pixels = await testEngine.read(scene);
	}
	return pixels;
}

/** The pixel that shows a position in the world. */
function pixelOf(camera: Camera, position: Vector3): [x: number, y: number] {
	const at = Vector3.TransformPoint(position, camera.getViewMatrix().multiply(camera.getProjectionMatrix()));
	return [Math.round(((at.x + 1) / 2) * width), Math.round(((1 - at.y) / 2) * height)];
}

function around(camera: Camera, position: Vector3, reach = 1): Part {
	const [x, y] = pixelOf(camera, position);
	return [x - reach, y - reach, x + reach + 1, y + reach + 1];
}

/** A box round everything, with one of its corners straight ahead. */
function addSkybox(scene: Scene, hasLogarithmicDepth = false): Mesh {
	const skybox = MeshBuilder.CreateBox("skybox", { size: 3000, sideOrientation: 1 }, scene);
	skybox.infiniteDistance = true;
	skybox.rotation.y = Math.PI / 4;
	const material = new StandardMaterial("sky", scene);
	material.disableLighting = true;
	material.emissiveColor = new Color3(0.4, 0.6, 0.9);
	material.useLogarithmicDepth = hasLogarithmicDepth;
	skybox.material = material;
	return skybox;
}

/**
 * How much darker the effect makes the foot of a box, the open floor, the floor behind a clear pane and the darkest part of
 * the sky, the foot when it is too far away, and the foot in deep fog.
 */
export async function darkenCorners(view: View) {
	const { scene, camera } = openScene(view);
	addSkybox(scene, view.hasLogarithmicDepth);
	box(scene, 80, [0, 40, 0], [0.6, 0.6, 0.6]);
	const pane = box(scene, 40, [-100, 20, -130], [0.6, 0.6, 0.6]);
	pane.scaling.z = 0.05;
	pane.material!.alpha = 0.2;
	const before = await draw(scene);
	const effect = new SSAO2RenderingPipeline("occlusion", 1, scene, [camera]);
	effect.samples = 16;
	const after = await draw(scene);
	effect.maxZ = 100;
	const beyond = await draw(scene);
	effect.maxZ = 10_000;
	Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 0, fogEnd: 1 });
	const fogged = await draw(scene);
	const parts = {
		foot: around(camera, new Vector3(0, 0, -45)),
		floor: around(camera, new Vector3(0, 0, -130)),
		behindPane: around(camera, new Vector3(-100, 20, -130)),
	};
	const loss = (pixels: Pixels, part: Part) => gray(before, part) - gray(pixels, part);
	const result = {
		foot: loss(after, parts.foot),
		floor: loss(after, parts.floor),
		behindPane: loss(after, parts.behindPane),
		sky: Math.max(...Array.from({ length: width }, (_, x) => loss(after, [x, 2, x + 1, 8]))),
		beyond: loss(beyond, parts.foot),
		fogged: gray(fogged, parts.floor) - gray(fogged, parts.foot),
	};
	scene.dispose();
	return result;
}

/** What rows of the image lose of an empty floor that runs to the horizon. */
export async function darkenWideFloor(view: View): Promise<[row: number, loss: number][]> {
	const { scene, camera, floor } = openScene(view);
	floor.scaling.set(30, 1, 30);
	const effect = new SSAO2RenderingPipeline("occlusion", 1, scene, [camera]);
	effect.totalStrength = 0;
	const before = await draw(scene);
	effect.totalStrength = 1;
	const after = await draw(scene);
	scene.dispose();
	const loss = (y: number) => gray(before, [0, y, width, y + 1]) - gray(after, [0, y, width, y + 1]);
	return Array.from({ length: height }, (_, y): [number, number] => [y, loss(y)]).filter(([, loss]) => loss > 1);
}

const floors = {
	polished: { metallic: 1, roughness: 0 },
	rough: { metallic: 1, roughness: 0.8 },
	plaster: { metallic: 0, roughness: 0.9 },
};

/** What a floor reflects of a box that is red below and green above: at its foot, far from it, and beside it. */
export async function mirrorBox(view: View, kind: keyof typeof floors) {
	const { scene, camera, floor } = openScene(view);
	const material = new PBRMaterial("floor", scene);
	Object.assign(material, floors[kind], { useLogarithmicDepth: view.hasLogarithmicDepth ?? false });
	material.albedoColor = new Color3(0.9, 0.9, 0.9);
	floor.material = material;
	box(scene, 60, [0, 7.5, 0], [1, 0, 0]).scaling.y = 0.25;
	box(scene, 60, [0, 45, 0], [0, 1, 0]);
	const before = await draw(scene);
	new SSRRenderingPipeline("reflections", scene, [camera]);
	const after = await draw(scene);
	const parts = {
		foot: around(camera, new Vector3(0, 0, -34), 0),
		far: around(camera, new Vector3(0, 0, -125)),
		beside: around(camera, new Vector3(-36, 0, -60)),
	};
	const read = (pixels: Pixels) => ({
		foot: colorOf(pixels, parts.foot),
		far: colorOf(pixels, parts.far),
		beside: colorOf(pixels, parts.beside),
	});
	scene.dispose();
	return { before: read(before), after: read(after) };
}

/** What a polished floor shows where it reflects a sky of this size, without and with reflections. */
export async function mirrorSky(size: number): Promise<[before: number[], after: number[]]> {
	const { scene, camera, floor } = openScene();
	addSkybox(scene).scaling.set(size, size, size);
	floor.material = Object.assign(new PBRMaterial("floor", scene), floors.polished);
	floor.scaling.set(20, 1, 20);
	camera.setTarget(new Vector3(0, 120, 0));
	const before = await draw(scene);
	new SSRRenderingPipeline("reflections", scene, [camera]);
	const after = await draw(scene);
	const part = around(camera, new Vector3(0, 0, 2000));
	scene.dispose();
	return [colorOf(before, part), colorOf(after, part)];
}

/** Numbers of pixels in a row at this height that are neither the colour of the box nor that of the floor. */
function countMixed(pixels: Pixels, y: number): number {
	let count = 0;
	for (let x = 0; x < width; x++) {
		const [red, , blue] = colorOf(pixels, [x, y, x + 1, y + 1]);
		const share = (red - blue) / 200;
		count += share > 0.15 && share < 0.85 ? 1 : 0;
	}
	return count;
}

const movers = {
	plain: (scene: Scene) => {
		const mesh = box(scene, 50, [0, 80, 0], [1, 0, 0]);
		return (x: number) => void (mesh.position.x = x);
	},
	/** One of many instances, which are drawn as one object. */
	equal: (scene: Scene) => {
		const source = box(scene, 50, [0, 80, 2000], [1, 0, 0]);
		for (let index = 0; index < 20; index++) {
			source.createInstance(`other ${index}`).position.set(index * 60 - 600, 80, 2500);
		}
		const mesh = source.createInstance("mover");
		mesh.position.set(0, 80, 0);
		return (x: number) => void (mesh.position.x = x);
	},
	skinned: (scene: Scene) => {
		const mesh = box(scene, 50, [0, 80, 0], [1, 0, 0]);
		const count = mesh.getTotalVertices() * 4;
		mesh.setVerticesData("matricesIndices", new Float32Array(count));
		mesh.setVerticesData(
			"matricesWeights",
			Float32Array.from({ length: count }, (_, index) => (index % 4 === 0 ? 1 : 0)),
		);
		mesh.skeleton = new Skeleton("bones", "bones", scene);
		const bone = new Bone("bone", mesh.skeleton);
		return (x: number) => void (bone.position.x = x);
	},
	morphed: (scene: Scene) => {
		const mesh = box(scene, 50, [0, 80, 0], [1, 0, 0]);
		const manager = new MorphTargetManager(scene);
		const target = new MorphTarget("right", 0, scene);
		target.positions = Float32Array.from(mesh.getVerticesData("position")!, (value, index) => value + (index % 3 === 0 ? 100 : 0));
		manager.addTarget(target);
		mesh.morphTargetManager = manager;
		return (x: number) => void (target.influence = x / 100);
	},
};

export type Mover = keyof typeof movers;

/** Width of the blurred edges of a box that flies to the right, and of a post that stands behind it; then when all rest. */
export async function smear(mover: Mover, isObjectBased: boolean, view: View, doesCameraMove = false) {
	const { scene, camera } = openScene(view);
	scene.clearColor.set(0, 0, 1, 1);
	const move = movers[mover](scene);
	const post = box(scene, 30, [-110, 15, 0], [1, 0, 0]);
	post.getScene().getMeshByName("floor")!.material = diffuse(scene, 0, 0, 1);
	const effect = new MotionBlurPostProcess("blur", scene, camera);
	effect.isObjectBased = isObjectBased;
	move(0);
	await draw(scene, 3);
	doesCameraMove ? (camera.position.x += 25) : move(25);
	const moving = await draw(scene);
	const resting = await draw(scene);
	const rows = [pixelOf(camera, new Vector3(0, 80, 0))[1], pixelOf(camera, new Vector3(-110, 15, 0))[1]] as const;
	const result = {
		flying: countMixed(moving, rows[0]),
		standing: countMixed(moving, rows[1]),
		resting: countMixed(resting, rows[0]),
	};
	scene.dispose();
	return result;
}

/**
 * Width of a flying box's blurred edges in moments of several frames each, as those of a video; then when it rests, when the shutter
 * is open for a fifth of the way, and after a cut to another place.
 */
export async function smearMoments() {
	const { scene, camera } = openScene();
	scene.clearColor.set(0, 0, 1, 1);
	const move = movers.plain(scene);
	scene.getMeshByName("floor")!.material = diffuse(scene, 0, 0, 1);
	addTaa(scene, camera);
	new MotionBlurPostProcess("blur", scene, camera);
	move(0);
	await draw(scene, 20);
	const row = pixelOf(camera, new Vector3(0, 80, 0))[1];
	const { renderer } = testEngine.engine;
	const widths: number[] = [];
	for (const position of [25, 50, 50, 75, 100]) {
		renderer!.holdVelocity!(scene, true);
		if (position === 75) {
			scene.shutter = 0.2;
		} else if (position === 100) {
			scene.shutter = 1;
			camera.cut();
		}
		move(position);
		let pixels = await draw(scene);
		while (renderer!.isAccumulating!(scene)) {
			pixels = await draw(scene);
		}
		renderer!.holdVelocity!(scene, false);
		widths.push(countMixed(pixels, row));
	}
	scene.dispose();
	return widths;
}

/** Values along a slanted edge: how many there are at once, and after many frames; and what a box leaves behind. */
export async function accumulate(view: View) {
	const { scene, camera } = openScene(view);
	scene.clearColor.set(0, 0, 0, 1);
	scene.getMeshByName("floor")!.setEnabled(false);
	const board = MeshBuilder.CreateBox("board", { width: 300, height: 40, depth: 1 }, scene);
	const material = new StandardMaterial("white", scene);
	material.emissiveColor = new Color3(1, 1, 1);
	material.disableLighting = true;
	board.material = material;
	board.position.y = 40;
	board.rotation.z = 0.1;
	const countValues = (pixels: Pixels) => new Set(pixels.filter((_, index) => index % 4 === 0)).size;
	const plain = countValues(await draw(scene));
	addTaa(scene, camera);
	const smooth = countValues(await draw(scene, 17));

	board.rotation.z = 0;
	board.scaling.x = 0.1;
	board.position.x = -100;
	await draw(scene, 17);
	for (let step = 1; step <= 8; step++) {
		board.position.x = -100 + step * 25;
		await draw(scene);
	}
	const moved = await draw(scene);
	const left = around(camera, new Vector3(-100, 40, 0), 2);
	const result = { plain, smooth, ghost: gray(moved, left), board: gray(moved, around(camera, board.position, 1)) };
	scene.dispose();
	return result;
}

const compare = (a: Pixels, b: Pixels) => a.reduce((sum, value, index) => sum + Math.abs(value - b[index]!), 0) / a.length;

/** How much the image of a still scene suffers when another camera, with effects of its own, alternates with its own. */
export async function alternateCameras() {
	const { scene, camera } = openScene();
	const flying = box(scene, 60, [0, 30, 0], [1, 0, 0]);
	flying.layerMask = 2;
	box(scene, 60, [80, 30, 0], [0, 1, 0]).rotation.y = 0.5;
	camera.layerMask = 1;
	for (const mesh of scene.meshes) {
		mesh.layerMask = mesh === flying ? 2 : 3;
	}
	const other = new FreeCamera("other", new Vector3(100, 200, -200), scene);
	other.setTarget(Vector3.Zero());
	other.viewport.width = 0.5;
	other.layerMask = 2;
	for (const viewer of [camera, other]) {
		new MotionBlurPostProcess("blur", scene, viewer);
		addTaa(scene, viewer);
	}
	const alone = await draw(scene, 32);
	for (let round = 0; round < 16; round++) {
		scene.activeCamera = other;
		other.position.x += 3;
		await draw(scene);
		scene.activeCamera = camera;
		await draw(scene);
	}
	const difference = compare(alone, await draw(scene, 16));
	scene.dispose();
	return difference;
}

function addTaa(scene: Scene, camera: Camera): TAARenderingPipeline {
	const effect = new TAARenderingPipeline("smooth", scene, [camera]);
	return Object.assign(effect, { samples: 16, disableOnCameraMove: false, reprojectHistory: true, clampHistory: true });
}

/** What the GPU holds after two and after twelve rounds of switching the effects of a moving scene on and off. */
export async function switchOften() {
	const { scene, camera } = openScene();
	const mover = box(scene, 60, [0, 30, 0], [1, 0, 0]);
	const { renderer } = testEngine.engine.renderer as unknown as { renderer: WebGPURenderer };
	const play = async (rounds: number) => {
		for (let round = 0; round < rounds; round++) {
			const effects = Object.values(makers).map((make) => make(scene, camera));
			for (let step = 0; step < 3; step++) {
				mover.position.x = step * 20;
				await draw(scene);
			}
			for (const effect of effects) {
				effect.dispose();
			}
			await draw(scene);
		}
		const { geometries, textures, programs } = renderer.info.memory as unknown as Record<string, number>;
		return { geometries, textures, programs };
	};
	const result = { early: await play(2), late: await play(10) };
	scene.dispose();
	return result;
}

/** How much an image with all effects differs after the GPU was reset. */
export async function compareAfterReset(): Promise<number> {
	const { scene, camera } = openScene();
	box(scene, 60, [0, 30, 0], [1, 0, 0]);
	for (const make of Object.values(makers)) {
		make(scene, camera);
	}
	const before = await draw(scene, 32);
	await resetGpu(testEngine.engine);
	let difference = Number.POSITIVE_INFINITY;
	for (let tries = 0; tries < 50 && difference > 0.5; tries++) {
		await new Promise((resolve) => setTimeout(resolve, 20));
		difference = compare(before, await draw(scene, 16));
	}
	scene.dispose();
	return difference;
}

/** How much an effect that darkens nothing changes of a sprite, a mesh, and a background layer. */
export async function keepFlatThings() {
	const { scene, camera } = openScene();
	const cell = new Uint8Array(4 * 4 * 4).fill(255);
	const canvas = new OffscreenCanvas(4, 4);
	const context = canvas.getContext("2d")!;
	context.fillStyle = "red";
	context.fillRect(0, 0, 4, 4);
	const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
	const manager = new SpriteManager(
		"sprites",
		`data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`,
		1,
		{ width: 4, height: 4 },
		scene,
	);
	const sprite = new Sprite("sprite", manager);
	sprite.size = 60;
	sprite.position.y = 60;
	Object.assign(new Layer("behind", scene), { isBackground: true, texture: new RawTexture(cell, 4, 4, scene) });
	await scene.whenReadyAsync();
	const before = await draw(scene, 2);
	Object.assign(new SSAO2RenderingPipeline("occlusion", 1, scene, [camera]), { totalStrength: 0 });
	const after = await draw(scene);
	const result = {
		difference: compare(before, after),
		sprite: colorOf(after, around(camera, sprite.position)),
		behind: colorOf(after, [2, 2, 8, 8]),
	};
	scene.dispose();
	return result;
}

/** Other values than an effect has at first. Each must show. */
const otherValues = {
	SSAO2RenderingPipeline: {
		radius: 20,
		totalStrength: 2,
		samples: 4,
		maxZ: 100,
		minZAspect: 0.8,
		epsilon: 0.5,
		bypassBlur: true,
		expensiveBlur: false,
		bilateralSamples: 2,
		bilateralSoften: 1,
		bilateralTolerance: 100,
	},
	SSRRenderingPipeline: {
		step: 20,
		thickness: 1,
		strength: 0.5,
		reflectionSpecularFalloffExponent: 3,
		maxSteps: 8,
		maxDistance: 60,
		roughnessFactor: 1,
		reflectivityThreshold: 0.95,
		blurDispersionStrength: 0.2,
		clipToFrustum: false,
		enableSmoothReflections: true,
		enableAutomaticThicknessComputation: true,
		attenuateFacingCamera: true,
		attenuateScreenBorders: false,
		attenuateIntersectionDistance: false,
		attenuateBackfaceReflection: true,
		blurDownsample: 4,
		ssrDownsample: 4,
		selfCollisionNumSkip: 3,
	},
	MotionBlurPostProcess: { isObjectBased: false, motionStrength: 0.4, motionBlurSamples: 2 },
	TAARenderingPipeline: { samples: 2, factor: 0.3, disableOnCameraMove: true, reprojectHistory: false, clampHistory: false },
};

const makers = {
	SSAO2RenderingPipeline: (scene: Scene, camera: Camera) =>
		Object.assign(new SSAO2RenderingPipeline("effect", 1, scene, [camera]), { samples: 16 }),
	SSRRenderingPipeline: (scene: Scene, camera: Camera) => new SSRRenderingPipeline("effect", scene, [camera]),
	MotionBlurPostProcess: (scene: Scene, camera: Camera) => new MotionBlurPostProcess("effect", scene, camera),
	TAARenderingPipeline: addTaa,
};

export type EffectName = keyof typeof makers;

/**
 * Names of the values that don't show, or that leave something behind when they were wild for a while; "rest" when the
 * image differs though no value does.
 */
export async function findWrongValues(name: EffectName): Promise<string[]> {
	const { scene, camera, floor } = openScene();
	const [metal, mirror] = [0.4, 0.1].map((roughness) => {
		const material = new PBRMaterial("metal", scene);
		Object.assign(material, { metallic: 1, roughness });
		material.albedoColor = new Color3(0.8, 0.8, 0.8);
		return material;
	});
	floor.material = name === "SSRRenderingPipeline" ? metal! : floor.material;
	const wall = MeshBuilder.CreateBox("wall", { width: 400, height: 160, depth: 4 }, scene);
	wall.position.set(0, 80, 120);
	wall.material = name === "SSRRenderingPipeline" ? mirror! : floor.material;
	const mover = box(scene, 60, [0, 30, 0], [1, 0, 0]);
	box(scene, 60, [100, 30, 60], [0, 1, 0]);
	box(scene, 60, [-180, 30, 60], [0, 0, 1]);
	const effect = makers[name](scene, camera) as unknown as Record<string, unknown>;
	const moves = name === "MotionBlurPostProcess" || name === "TAARenderingPipeline";
	let before: Pixels = new Uint8ClampedArray();
	/** Always as many frames, so that each play begins like the others. */
	const play = async () => {
		if (!moves) {
			return draw(scene);
		}
		[mover.position.x, camera.position.x] = [0, 0];
		await draw(scene, 28);
		let pixels = before;
		for (let step = 0; step < 4; step++) {
			mover.position.x += 20;
			camera.position.x += 8;
			pixels = await draw(scene);
		}
		return pixels;
	};
	before = await play();
	const wrong = compare(before, await play()) > 0.01 ? ["rest"] : [];
	for (const [key, value] of Object.entries(otherValues[name])) {
		const previous = effect[key];
		effect[key] = value;
		const difference = compare(before, await play());
		effect[key] = previous;
		if (difference < 0.02) {
			wrong.push(`${key}: ${difference.toFixed(4)}`);
		}
		if (typeof value === "number") {
			for (const wild of [0, -1, 1_000_000]) {
				effect[key] = wild;
				await draw(scene, 16);
			}
			effect[key] = previous;
			const rest = compare(before, await play());
			if (!(rest < 0.01)) {
				wrong.push(`${key} leaves ${rest.toFixed(4)}`);
			}
		}
	}
	scene.dispose();
	return wrong;
}
