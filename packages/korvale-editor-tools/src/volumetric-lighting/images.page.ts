// Small scenes for `images.page.test.ts` with volumetric light. All things are black: only scattered light is seen.

import {
	Camera,
	ClusteredLightContainer,
	Color3,
	DirectionalLight,
	FreeCamera,
	type Light,
	type Mesh,
	MeshBuilder,
	type PlainRecord,
	PointLight,
	Scene,
	ShadowGenerator,
	SpotLight,
	StandardMaterial,
	Vector3,
	Viewport,
} from "korvale";
import { compareImages, openTestEngine, type TestEngine } from "../../../korvale/src/draw/testEngine.page.ts";
import { ensureVolumetricLightConfiguration } from "./light-configuration.ts";
import { VolumetricLightingRenderingPipeline } from "./pipeline.ts";

const [width, height] = [96, 72];
let testEngine: TestEngine;

export async function open(): Promise<void> {
	testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
}

function makeScene(): { scene: Scene; camera: FreeCamera } {
	const scene = new Scene(testEngine.engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -500), scene);
	camera.setTarget(Vector3.Zero());
	camera.maxZ = 2000;
	return { scene, camera };
}

function makeVolumetric(scene: Scene, camera: Camera): VolumetricLightingRenderingPipeline {
	const volumetric = new VolumetricLightingRenderingPipeline("air", scene, camera);
	volumetric.configuration.temporalAccumulation = false;
	return volumetric;
}

function makeBox(scene: Scene, name: string, position: [x: number, y: number, z: number], [wide, high, deep]: number[]): Mesh {
	const box = MeshBuilder.CreateBox(name, { width: wide, height: high, depth: deep }, scene);
	box.position.set(...position);
	const black = new StandardMaterial(name, scene);
	black.diffuseColor = black.specularColor = new Color3(0, 0, 0);
	box.material = black;
	return box;
}

function castShadows(light: Light, casters: Mesh[]): void {
	new ShadowGenerator(512, light, true).getShadowMap()!.renderList = casters;
}

/** A wall at the left with two openings, one above the other, in low sun. */
function makeWindow(withShadowMap = true) {
	const { scene, camera } = makeScene();
	const sun = new DirectionalLight("sun", new Vector3(1, 0, 0), scene);
	const bars = [190, 0, -190].map((y) => makeBox(scene, "bar", [-230, y, 0], [10, y === 0 ? 40 : 220, 900]));
	if (withShadowMap) {
		castShadows(sun, bars);
	}
	return { scene, camera, sun, volumetric: makeVolumetric(scene, camera) };
}

/** A spot light at the left, a point light at the right. */
function makeLamps() {
	const { scene, camera } = makeScene();
	makeBox(scene, "wall", [0, 0, 200], [1200, 900, 10]);
	const spot = new SpotLight("spot", new Vector3(-120, 150, 0), new Vector3(0, -1, 0), 0.7, 1, scene);
	const lamp = new PointLight("lamp", new Vector3(150, 0, 0), scene);
	for (const light of [spot, lamp]) {
		light.range = 250;
		light.intensity = 3;
	}
	return { scene, camera, spot, lamp, volumetric: makeVolumetric(scene, camera) };
}

type Part = readonly [left: number, top: number, right: number, bottom: number];

/** Average brightness of a part of the view, given in shares of its size. */
function brightness(pixels: Uint8ClampedArray, [left, top, right, bottom]: Part): number {
	let [sum, count] = [0, 0];
	for (let y = Math.floor(top * height); y < bottom * height; y++) {
		for (let x = Math.floor(left * width); x < right * width; x++) {
			const at = (y * width + x) * 4;
			sum += pixels[at]! + pixels[at + 1]! + pixels[at + 2]!;
			count += 3;
		}
	}
	return Math.round(sum / count);
}

const half = { left: [0, 0, 0.5, 1], right: [0.5, 0, 1, 1] } as const satisfies Record<string, Part>;

/** Beams of the sun: through the upper opening, beside the bar between both, through the lower one. */
const beams = { above: [0.55, 0.35, 0.7, 0.4], between: [0.55, 0.48, 0.7, 0.52], below: [0.55, 0.6, 0.7, 0.65] } as const satisfies Record<
	string,
	Part
>;

export async function lookThroughWindow() {
	const { scene, sun } = makeWindow();
	const measure = async () => {
		const pixels = await testEngine.read(scene);
		return Object.fromEntries(Object.entries(beams).map(([name, part]) => [name, brightness(pixels, part)])) as Record<
			keyof typeof beams,
			number
		>;
	};
	const open = await measure();
	const board = makeBox(scene, "board", [-150, 55, 0], [10, 80, 900]);
	sun.getShadowGenerator()!.getShadowMap()!.renderList!.push(board);
	const cut = await measure();
	board.position.y = 700;
	const away = await measure();
	scene.dispose();
	return { open, cut, away };
}

/** A point light without a shadow map, and a post beside it: how bright it is behind the post, and on the free side. */
export async function shadeByScreen() {
	const { scene, lamp, spot, volumetric } = makeLamps();
	spot.setEnabled(false);
	lamp.position.set(0, 0, 0);
	lamp.range = 150;
	makeBox(scene, "post", [40, 0, 0], [10, 100, 100]);
	const measure = async () => {
		const pixels = await testEngine.read(scene);
		return { shaded: brightness(pixels, [0.6, 0.47, 0.65, 0.53]), free: brightness(pixels, [0.35, 0.47, 0.4, 0.53]) };
	};
	const seen = await measure();
	volumetric.configuration.screenSpaceShadows = false;
	const unseen = await measure();
	scene.dispose();
	return { seen, unseen };
}

/** Brightness inside and beside the cone of a spot light, and around a point light, alone and clustered. */
export async function hangInTheDust() {
	const { scene, spot, lamp } = makeLamps();
	const measure = async () => {
		const pixels = await testEngine.read(scene);
		return {
			cone: brightness(pixels, [0.2, 0.45, 0.3, 0.55]),
			beside: brightness(pixels, [0.02, 0.1, 0.08, 0.2]),
			lamp: brightness(pixels, [0.78, 0.45, 0.88, 0.55]),
		};
	};
	const single = await measure();
	const container = new ClusteredLightContainer("cluster", [spot, lamp], scene);
	const clustered = await measure();
	// So many that only those count that reach a point.
	for (let index = 0; index < 60; index++) {
		container.addLight(Object.assign(new PointLight("other", new Vector3(0, 5000, 0), scene), { range: 1 }));
	}
	const crowded = await measure();
	scene.dispose();
	return { single, clustered, crowded };
}

/** Every value of the effect and of a light, with another one, in a scene where it matters. */
const volumetricValues: [scene: "window" | "lamps", path: string, to: unknown, before?: PlainRecord][] = [
	["window", "intensity", 3],
	["window", "steps", 128, { steps: 2 }],
	["lamps", "resolutionScale", 0.25, { resolutionScale: 1 }],
	["window", "fogMode", 1],
	["window", "fogMode", 2],
	["window", "fogDensity", 0.002],
	["window", "fogStart", 400, { fogMode: 2 }],
	["window", "fogEnd", 3000, { fogMode: 2 }],
	["window", "maxDistance", 450],
	["window", "debugMode", 1, { ambientIntensity: 0, intensity: 1 }],
	["window", "debugMode", 2],
	["lamps", "debugMode", 3],
	["window", "ambientColor", [0, 1, 0]],
	["window", "ambientIntensity", 3, { ambientColor: [0, 1, 0] }],
];

export async function changeAir(): Promise<string[]> {
	const wrong: string[] = [];
	const scenes = { window: makeWindow(), lamps: makeLamps() };
	for (const [name, path, to, before] of volumetricValues) {
		const { scene, volumetric } = scenes[name];
		const usual = { ...volumetric.configuration };
		scene.clearColor.set(0, 0, 0, 1);
		if (path === "debugMode") {
			scene.clearColor.set(0.5, 0.5, 0.5, 1);
		}
		Object.assign(volumetric.configuration, before);
		const first = await testEngine.read(scene);
		const still = compareImages(first, await testEngine.read(scene));
		Object.assign(volumetric.configuration, { [path]: to });
		const changed = compareImages(first, await testEngine.read(scene));
		if (changed < 0.3 || still > 0.01) {
			wrong.push(`${path} ${to}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
		}
		Object.assign(volumetric.configuration, usual);
	}
	scenes.window.scene.dispose();
	scenes.lamps.scene.dispose();
	return wrong;
}

/** Numbers that users may type by mistake: each draws something, and leaves nothing behind. */
export async function typeNonsense(): Promise<string[]> {
	const wrong: string[] = [];
	const { scene, volumetric } = makeWindow();
	const { configuration } = volumetric;
	configuration.temporalAccumulation = true;
	const first = await testEngine.read(scene);
	for (const [key, value] of Object.entries(configuration)) {
		for (const nonsense of typeof value === "number" ? [0, -1, 1_000_000] : []) {
			Object.assign(configuration, { [key]: nonsense });
			await testEngine.read(scene);
			Object.assign(configuration, { [key]: value });
			const change = compareImages(first, await testEngine.read(scene));
			if (!(change < 1)) {
				wrong.push(`${key} ${nonsense}: ${change}`);
			}
		}
	}
	scene.dispose();
	return wrong;
}

const lightValues: [path: string, to: unknown, before?: PlainRecord][] = [
	["enabled", false],
	["volumeIntensity", 4],
	["anisotropy", -0.8],
	["useCustomColor", true, { color: [0, 1, 0] }],
	["color", [0, 0, 1], { useCustomColor: true }],
	["rangeMultiplier", 0.3],
];

/** How much each value of the spot light, or of the point light, changes its own half of the view, and the other one. */
export async function changeLights(areClustered: boolean): Promise<string[]> {
	const wrong: string[] = [];
	const { scene, volumetric, ...lights } = makeLamps();
	volumetric.configuration.intensity = 5;
	// Their reach ends in the middle of the view.
	lights.spot.range = lights.lamp.range = 130;
	if (areClustered) {
		new ClusteredLightContainer("cluster", [lights.spot, lights.lamp], scene);
	}
	for (const name of ["spot", "lamp"] as const) {
		const settings = ensureVolumetricLightConfiguration(lights[name]);
		const usual = { ...settings };
		for (const [path, to, before] of lightValues) {
			Object.assign(settings, before);
			const first = await testEngine.read(scene);
			Object.assign(settings, { [path]: to });
			const second = await testEngine.read(scene);
			const [own, other] = name === "spot" ? [half.left, half.right] : [half.right, half.left];
			const [near, far] = [differIn(first, second, own), differIn(first, second, other)];
			if (near < 0.3 || far > 0.1) {
				wrong.push(`${name}.${path}: ${near.toFixed(2)} in its own half, ${far.toFixed(2)} in the other`);
			}
			Object.assign(settings, usual);
		}
	}
	scene.dispose();
	return wrong;
}

function differIn(a: Uint8ClampedArray, b: Uint8ClampedArray, [left, top, right, bottom]: Part): number {
	let [sum, count] = [0, 0];
	for (let y = Math.floor(top * height); y < bottom * height; y++) {
		for (let at = (y * width + Math.floor(left * width)) * 4; at < (y * width + right * width) * 4; at++) {
			sum += Math.abs(a[at]! - b[at]!);
			count++;
		}
	}
	return sum / count;
}

/** How dark the volume gets behind the bar, for a light whose shadow is made weaker and weaker. */
export async function weakenShadows() {
	const { scene, sun } = makeWindow();
	const settings = ensureVolumetricLightConfiguration(sun);
	const measure = async () => brightness(await testEngine.read(scene), beams.between);
	const dark = await measure();
	settings.shadowDarkness = 0.5;
	const weaker = await measure();
	settings.castVolumetricShadows = false;
	const none = await measure();
	scene.dispose();
	return { dark, weaker, none };
}

/** The beams where the view is only half as wide. */
const inPart = { above: [0.78, 0.35, 0.85, 0.4], between: [0.78, 0.48, 0.85, 0.52] } as const satisfies Record<string, Part>;

/** How much the image differs when the same view is drawn in another way, of 255. */
export async function compareViews() {
	const { scene, camera, volumetric } = makeWindow();
	const plain = await testEngine.read(scene);
	scene.materials[0]!.useLogarithmicDepth = true;
	const evenDepth = compareImages(plain, await testEngine.read(scene));
	scene.materials[0]!.useLogarithmicDepth = false;

	camera.viewport = new Viewport(0.5, 0, 0.5, 1);
	const part = await testEngine.read(scene);
	camera.viewport = new Viewport(0, 0, 1, 1);

	const tall = Math.tan(camera.fov / 2) * 500;
	Object.assign(camera, { mode: Camera.ORTHOGRAPHIC_CAMERA, orthoTop: tall, orthoBottom: -tall });
	Object.assign(camera, { orthoRight: (tall * width) / height, orthoLeft: (-tall * width) / height });
	const flat = await testEngine.read(scene);
	const flatBeams = { above: brightness(flat, beams.above), between: brightness(flat, beams.between) };
	volumetric.dispose();
	const off = brightness(await testEngine.read(scene), [0, 0, 1, 1]);
	scene.dispose();
	return { evenDepth, part: { above: brightness(part, inPart.above), between: brightness(part, inPart.between) }, flatBeams, off };
}

/** Frames until nothing is drawn any more, and how much the accumulated image differs from one that accumulates nothing. */
export async function gather() {
	const { scene, camera, sun, volumetric } = makeWindow();
	const { engine } = testEngine;
	const alone = await testEngine.read(scene);
	volumetric.configuration.temporalAccumulation = true;
	const renderer = engine.renderer!;
	engine.runRenderLoop(() => scene.render());
	let [gathering, quiet] = [0, 0];
	for (let frame = 0; frame < 500 && quiet < 10; frame++) {
		const before = renderer.frameCount;
		await new Promise((resolve) => requestAnimationFrame(resolve));
		const count = renderer.frameCount - before;
		gathering += count;
		// On a busy machine a frame is pending for longer than some frames.
		quiet = count === 0 && !renderer.isBehind ? quiet + 1 : 0;
	}
	engine.stopRenderLoop();
	const gathered = compareImages(alone, await testEngine.read(scene));

	/** How bright a beam still is in the first frame after something cut it, while the camera moves on. */
	const board = makeBox(scene, "board", [-150, 55, 0], [10, 80, 900]);
	sun.getShadowGenerator()!.getShadowMap()!.renderList!.push(board);
	const cutWhileMoving = async (factor: number) => {
		volumetric.configuration.temporalAccumulationFactor = factor;
		for (const height of [700, 700, 700, 55]) {
			board.position.y = height;
			camera.position.x += 0.1;
			await testEngine.read(scene);
		}
		camera.position.x += 0.1;
		return brightness(await testEngine.read(scene), beams.above);
	};
	const trails = { long: await cutWhileMoving(0.005), short: await cutWhileMoving(0.3) };
	scene.dispose();
	return { gathering, rests: quiet >= 10, gathered, trails };
}
