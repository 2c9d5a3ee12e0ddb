// For `particles.page.test.ts`: clouds of particles of both kinds, before and after something changes.

import {
	type BaseParticleSystem,
	BlockValueTypes,
	BoxParticleEmitter,
	Color3,
	Color4,
	ConeDirectedParticleEmitter,
	ConeParticleEmitter,
	CylinderDirectedParticleEmitter,
	CylinderParticleEmitter,
	FreeCamera,
	GPUParticleSystem,
	HemisphericParticleEmitter,
	MeshBuilder,
	NodeParticleBlock,
	NodeParticleSystemSet,
	type ParticleEmitter,
	ParticleSystem,
	PointParticleEmitter,
	RawTexture,
	Scene,
	SphereDirectedParticleEmitter,
	SphereParticleEmitter,
	StandardMaterial,
	Vector3,
} from "../../index.ts";
import type { RecoveringRenderer } from "../recoveringRenderer.ts";
import { compareImages, openTestEngine, type TestEngine } from "../testEngine.page.ts";

/**
 * The pixel in the middle is read at (32 * 64 + 32) * 4 = 8320, where its red value is.
 */
const [width, height] = [64, 64];
let testEngine: TestEngine;

/**
 * Has to be called before all else here, as every scene is made on this engine. Where none can be
 * opened it returns false and leaves the former one in place.
 */
export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	testEngine = opened ?? testEngine;
	return opened !== null;
}

const types = { ParticleSystem, GPUParticleSystem };
type TypeName = keyof typeof types;

/**
 * Starts a system at the origin, 300 units before the camera, on black. The settings are assigned
 * before the start, so that the first particle already has them. Time passes in constant steps,
 * which keeps images independent of how fast the machine is.
 */
function makeSystem(type: TypeName, capacity: number, settings: object): { scene: Scene; system: BaseParticleSystem } {
	const scene = new Scene(testEngine.engine);
	scene.useConstantAnimationDeltaTime = true;
	scene.clearColor = new Color4(0, 0, 0, 1);
	new FreeCamera("camera", new Vector3(0, 0, -300), scene);
	const system = new types[type]("spark", capacity, scene);
	Object.assign(system, settings);
	system.start();
	return { scene, system };
}

/**
 * Renders so many frames, one after the other, and returns the pixels of the last: with 2, one is
 * thrown away and the second returned.
 */
async function run(scene: Scene, frames: number): Promise<Uint8ClampedArray> {
	for (let frame = 1; frame < frames; frame++) {
		await testEngine.read(scene);
	}
	return testEngine.read(scene);
}

/** One particle that hardly moves: everything about it is known. */
function makeSpark(type: TypeName): { scene: Scene; system: BaseParticleSystem } {
	// Room for one particle and a high rate give exactly one, soon after the start. Both colours
	// are equal, so the random mix between them has no effect, and in so long a life the fade to
	// `colorDead` stays invisible.
	const made = makeSystem(type, 1, {
		emitRate: 1000,
		minLifeTime: 1e5,
		maxLifeTime: 1e5,
		minSize: 80,
		maxSize: 80,
		minEmitPower: 1e-3,
		maxEmitPower: 1e-3,
		particleEmitterType: new PointParticleEmitter(),
		blendMode: ParticleSystem.BLENDMODE_STANDARD,
		color1: new Color4(1, 0.5, 0, 0.8),
		color2: new Color4(1, 0.5, 0, 0.8),
	});
	// Grey rather than black, since whatever multiplies a black background leaves it black.
	made.scene.clearColor = new Color4(0.2, 0.2, 0.2, 1);
	return made;
}

const quarters = (scene: Scene) => {
	// Four colours, so that every rotation shows.
	const texture = new RawTexture(new Uint8Array([255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255]), 2, 2, scene);
	return texture;
};

type Change<T extends BaseParticleSystem> = (system: T, scene: Scene) => void;
/**
 * A particle takes its size, speed and place at birth. Changes to these need a new particle to
 * show, while offset, gravity and colours also reach a living one.
 */
const again = (system: BaseParticleSystem) => system.reset();
const changes: Record<string, Change<BaseParticleSystem>> = {
	worldOffset: (system) => system.worldOffset.set(30, 0, 0),
	emitter: (system) => {
		system.emitter = new Vector3(0, 40, 0);
		again(system);
	},
	// The mesh is disabled before it becomes the emitter, so the system never sees it switched on.
	emitterSwitchedOff: (system, scene) => {
		const emitter = MeshBuilder.CreateBox("chimney", { size: 1 }, scene);
		emitter.setEnabled(false);
		system.emitter = emitter;
	},
	size: (system) => {
		system.minSize = system.maxSize = 30;
		again(system);
	},
	emitPower: (system) => {
		system.minEmitPower = system.maxEmitPower = 2000;
		again(system);
	},
	gravity: (system) => system.gravity.set(0, 1e5, 0),
	angularSpeed: (system) => {
		system.minAngularSpeed = system.maxAngularSpeed = 45;
		again(system);
	},
	lifeTime: (system) => {
		system.stop();
		system.minLifeTime = system.maxLifeTime = 0.001;
		again(system);
	},
	colors: (system) => [system.color1, system.color2].forEach((color) => void color.set(0, 0, 1, 1)),
	blendOneOne: (system) => (system.blendMode = ParticleSystem.BLENDMODE_ONEONE),
	blendAdd: (system) => (system.blendMode = ParticleSystem.BLENDMODE_ADD),
	blendMultiply: (system) => (system.blendMode = ParticleSystem.BLENDMODE_MULTIPLY),
	blendMultiplyAdd: (system) => (system.blendMode = ParticleSystem.BLENDMODE_MULTIPLYADD),
	texture: (system, scene) => (system.particleTexture = quarters(scene)),
	// Cells are one pixel of a texture with two in a line, so cell 2 is the first of the second
	// line: floor(2.5 / 2) = 1, and 2 - 1 * 2 = 0. First and last cell are the same, so age does
	// not change what is seen.
	sheet: (system, scene) => {
		system.particleTexture = quarters(scene);
		Object.assign(system, {
			isAnimationSheetEnabled: true,
			spriteCellWidth: 1,
			spriteCellHeight: 1,
			startSpriteCellID: 2,
			endSpriteCellID: 2,
		});
	},
	// At a distance of 300, linear fog from 0 to 400 leaves (400 - 300) / 400 = a quarter of the
	// particle's own colour.
	fog: (_system, scene) => Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 0, fogEnd: 400, fogColor: new Color3(1, 1, 1) }),
	particlesEnabled: (_system, scene) => (scene.particlesEnabled = false),
	disposal: (system) => system.dispose(),
};

/** What only CPU particles have. */
const ownChanges: Record<string, Change<ParticleSystem>> = {
	// The mesh moves only after it has become the emitter, and there is no reset. The living
	// particle has to follow, as its space is that of the emitter.
	isLocal: (system, scene) => {
		const mesh = MeshBuilder.CreateBox("box", { size: 1 }, scene);
		Object.assign(system, { isLocal: true, emitter: mesh });
		mesh.position.x = 40;
	},
	// A single point: no mixing between points takes place, and its colour holds for the whole
	// life.
	colorGradient: (system) => system.addColorGradient(0, new Color4(0, 1, 0, 1)),
	colorGradientPoints: (system) => {
		// The middle one comes last, as after a drag.
		for (const [gradient, r, g, b] of [
			[0, 1, 0, 0],
			[1, 0, 0, 1],
			[0.5, 0, 1, 0],
		] as const) {
			system.addColorGradient(gradient, new Color4(r, g, b, 1));
		}
	},
	isBillboardBased: (system) => (system.isBillboardBased = false),
	// Seen from 250 above and 300 away, an upright quad is tilted by about 40 degrees and looks
	// about a quarter lower, while one that faces the camera would keep its shape.
	billboardY: (system, scene) => {
		system.billboardMode = ParticleSystem.BILLBOARDMODE_Y;
		scene.activeCamera!.position.y = 250;
		(scene.activeCamera as FreeCamera).setTarget(Vector3.Zero());
	},
	// The spark's tiny speed is raised, so that there is a clear direction to stretch along.
	stretched: (system) => {
		system.billboardMode = ParticleSystem.BILLBOARDMODE_STRETCHED;
		system.minEmitPower = system.maxEmitPower = 1000;
		again(system);
	},
};

const changesOf = (type: TypeName) => ({ ...changes, ...(type === "ParticleSystem" ? ownChanges : {}) }) as typeof changes; // which get their own kind

export const changeNames = (type: TypeName) => Object.keys(changesOf(type));

/**
 * The first frame is thrown away, the next two are compared with each other for `still`, and the
 * second one after the change is compared with `before` for `changed`. Each call has a scene of
 * its own, so changes cannot add up.
 */
export async function tryChange(type: TypeName, name: string): Promise<{ changed: number; still: number }> {
	const { scene, system } = makeSpark(type);
	await testEngine.read(scene);
	const before = await testEngine.read(scene);
	const still = compareImages(before, await testEngine.read(scene));
	changesOf(type)[name]!(system, scene);
	await testEngine.read(scene);
	const changed = compareImages(before, await testEngine.read(scene));
	scene.dispose();
	return { changed, still };
}

/** How much wider than high a particle above a passing emitter is, stretched along its velocity in the world and as the emitter sees it. */
export async function tryPassing(): Promise<number[]> {
	// In the world the particle goes straight up, so it is not wider than high. For an emitter
	// that passes sideways the same particle mostly flies sideways, so in the local mode it is
	// drawn wide.
	const shapes: number[] = [];
	for (const mode of [ParticleSystem.BILLBOARDMODE_STRETCHED, ParticleSystem.BILLBOARDMODE_STRETCHED_LOCAL]) {
		const { scene, system } = makeSpark("ParticleSystem");
		// On black, every pixel with some red belongs to the particle. For the same reason the
		// emitter is far too small to be seen.
		scene.clearColor.set(0, 0, 0, 1);
		const emitter = MeshBuilder.CreateBox("train", { size: 0.001 }, scene);
		Object.assign(system, { emitter, billboardMode: mode, minSize: 30, maxSize: 30 });
		// Emission picks between two directions, so both have to point up.
		(system.particleEmitterType as PointParticleEmitter).direction1.set(0, 1, 0);
		(system.particleEmitterType as PointParticleEmitter).direction2.set(0, 1, 0);
		await testEngine.read(scene);
		let pixels = await testEngine.read(scene);
		for (let frame = 0; frame < 3; frame++) {
			// The moves have to come between frames, as the speed of the emitter only shows in how
			// its place differs from one frame to the next.
			emitter.position.x += 20;
			pixels = await testEngine.read(scene);
		}
		const lit = [...pixels.keys()].filter((at) => at % 4 === 0 && pixels[at]! > 0).map((at) => at / 4);
		// Lit columns divided by lit lines: 20 columns and 10 lines give 2.
		shapes.push(new Set(lit.map((at) => at % width)).size / new Set(lit.map((at) => Math.floor(at / width))).size);
		scene.dispose();
	}
	return shapes;
}

/** The light of a particle behind a wall and before it, with usual and with logarithmic depth. */
export async function tryWall(type: TypeName): Promise<number[]> {
	// The box is 100 deep and the camera looks from z = -300. At -100 its front lies at -150,
	// before the particle at 0; at 100 it begins at 50, behind it.
	const { scene, system } = makeSpark(type);
	const wall = MeshBuilder.CreateBox("wall", { size: 100 }, scene);
	const material = new StandardMaterial("dark", scene);
	material.disableLighting = true;
	material.diffuseColor = new Color3(0, 0, 0);
	wall.material = material;
	const seen: number[] = [];
	for (const isLogarithmic of [false, true]) {
		system.useLogarithmicDepth = isLogarithmic;
		for (const z of [-100, 100]) {
			wall.position.z = z;
			seen.push((await run(scene, 2))[(32 * width + 32) * 4]!);
		}
	}
	scene.dispose();
	return seen;
}

/** The light of a particle behind a blue pane and before it; a pane like it stands behind both. */
export async function tryPane(type: TypeName): Promise<number[]> {
	// The panes stand at -100 and -50. At -80 the particle is between them and has to be drawn
	// after the far one but before the near one; at -120 it is before both. A fixed order of
	// particles and panes would fail in one of the two cases.
	const { scene, system } = makeSpark(type);
	const pane = MeshBuilder.CreateBox("pane", { width: 100, height: 100, depth: 1 }, scene);
	pane.position.z = -100;
	const material = new StandardMaterial("blue", scene);
	material.disableLighting = true;
	material.diffuseColor = new Color3(0, 0, 1);
	material.alpha = 0.9;
	pane.material = material;
	const other = pane.clone("other")!; // meshes can be cloned
	other.position.z = -50;
	const seen: number[] = [];
	for (const z of [-80, -120]) {
		system.emitter = new Vector3(0, 0, z);
		// The particle keeps the place of its birth, so a new one is needed at each depth.
		again(system);
		seen.push((await run(scene, 2))[(32 * width + 32) * 4]!);
	}
	scene.dispose();
	return seen;
}

/** How far a particle deep in fog changes the image, by its blend mode. */
export async function tryDeepFog(type: TypeName): Promise<Record<string, number>> {
	// The particle is 300 away and fog is complete at 100, so nothing of its own colour is left.
	// The image is then compared with one without particles. Had the quad taken on the colour of
	// the fog, it would show against the darker background.
	const seen: Record<string, number> = {};
	for (const mode of ["BLENDMODE_ONEONE", "BLENDMODE_ADD", "BLENDMODE_MULTIPLY", "BLENDMODE_MULTIPLYADD"] as const) {
		const { scene, system } = makeSpark(type);
		system.blendMode = ParticleSystem[mode];
		Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 0, fogEnd: 100, fogColor: new Color3(0.5, 0.5, 0.5) });
		const pixels = await run(scene, 2);
		scene.particlesEnabled = false;
		seen[mode] = Math.round(compareImages(pixels, await run(scene, 2)));
		scene.dispose();
	}
	return seen;
}

/** The colours that are seen while a particle's life passes. */
export async function tryLife(): Promise<string> {
	// Notes the strongest colour of the middle pixel whenever it differs from the last one noted,
	// so many red frames followed by green ones give "red green".
	const { scene, system } = makeSpark("ParticleSystem");
	changesOf("ParticleSystem")["colorGradientPoints"]!(system, scene);
	Object.assign(system, { minLifeTime: 1, maxLifeTime: 1, emitRate: 1e5 });
	// The spark would live on with its long life, so it is replaced by one that lives for a
	// second.
	system.reset();
	let seen = "";
	// The frames have to end before the first life does, as the next particle would add "red" once
	// more.
	for (let frame = 0; frame < 55; frame++) {
		const at = (32 * width + 32) * 4;
		const color = [...(await testEngine.read(scene)).slice(at, at + 3)];
		const strongest = ["red", "green", "blue"][color.indexOf(Math.max(...color))]!;
		seen += seen.endsWith(strongest) ? "" : ` ${strongest}`;
	}
	scene.dispose();
	return seen.trim();
}

/** One graph with an embedded image gives one system of each kind, side by side: what is seen of them, left and right. */
export async function tryGraph(): Promise<number[][]> {
	const scene = new Scene(testEngine.engine);
	scene.useConstantAnimationDeltaTime = true;
	scene.clearColor = new Color4(0, 0, 0, 1);
	new FreeCamera("camera", new Vector3(0, 0, -300), scene);
	const context = new OffscreenCanvas(4, 4).getContext("2d")!;
	context.fillStyle = "lime";
	context.fillRect(0, 0, 4, 4);
	const bytes = new Uint8Array(await (await context.canvas.convertToBlob()).arrayBuffer());

	const set = new NodeParticleSystemSet("lights");
	// Makes a block, connects its inputs by name and puts it into the set. Inputs have to exist
	// before the blocks that use them.
	const add = (className: string, inputs: Record<string, NodeParticleBlock> = {}, values = {}) => {
		const block = Object.assign(new NodeParticleBlock(className), values);
		for (const [name, from] of Object.entries(inputs)) {
			block.connect(name, from);
		}
		set.attachedBlocks.push(block);
		return block;
	};
	const input = (value: number | Vector3) =>
		add("InputBlock", {}, { value, type: typeof value === "number" ? BlockValueTypes.Float : BlockValueTypes.Vector3 });
	const textureDataUrl = `data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`;
	// The same blocks feed both systems, so only their kind and their offset differ.
	const common = {
		texture: add("ParticleTextureSourceBlock", {}, { textureDataUrl }),
		shape: add("PointShapeBlock"),
		size: input(60),
		lifeTime: input(1e5),
		emitRate: input(1000),
		emitPower: input(0),
		capacity: input(1),
	};
	add("ParticleSystemBlock", { ...common, offset: input(new Vector3(-60, 0, 0)) });
	add("GPUParticleSystemBlock", { ...common, offset: input(new Vector3(60, 0, 0)) });
	// The graph goes through its serialized form first, so the embedded image has to survive that
	// as well.
	const built = await NodeParticleSystemSet.Parse(set.serialize()).buildAsync(scene);
	built.start();
	// A system shows nothing while its texture is loading, so the pixels may only be read
	// afterwards.
	await scene.whenReadyAsync();
	const pixels = await run(scene, 3);
	// The middle of the left half and that of the right half, where the two offsets put the
	// particles.
	const seen = [16, 48].map((x) => [...pixels.slice((32 * width + x) * 4, (32 * width + x) * 4 + 3)]);
	scene.dispose();
	return seen;
}

// ── Shapes ──

const directions = { direction1: new Vector3(-0.2, 1, 0), direction2: new Vector3(0.2, 1, 0.6) };
/**
 * Functions, so that each system gets an emitter of its own. The values stray from the defaults on
 * purpose of telling shapes apart: `coneTip`, for instance, is `cone` with nothing but the place
 * of birth changed.
 */
const emitters: Record<string, () => ParticleEmitter> = {
	box: () =>
		Object.assign(new BoxParticleEmitter(), directions, { minEmitBox: new Vector3(-1, 0, 0), maxEmitBox: new Vector3(0, 0.2, 0.5) }),
	point: () => Object.assign(new PointParticleEmitter(), directions),
	cone: () => Object.assign(new ConeParticleEmitter(), { angle: 1.2, radiusRange: 0.2 }),
	coneTip: () => Object.assign(new ConeParticleEmitter(), { angle: 1.2, radiusRange: 0.2, emitFromSpawnPointOnly: true }),
	coneDirected: () => Object.assign(new ConeDirectedParticleEmitter(), directions, { heightRange: 0.1 }),
	cylinder: () => Object.assign(new CylinderParticleEmitter(), { height: 2, radiusRange: 0 }),
	cylinderDirected: () => Object.assign(new CylinderDirectedParticleEmitter(), directions, { radius: 0.5 }),
	sphere: () => Object.assign(new SphereParticleEmitter(), { radiusRange: 0 }),
	sphereStray: () => Object.assign(new SphereParticleEmitter(), { radius: 0.2, directionRandomizer: 0.4 }),
	sphereDirected: () => Object.assign(new SphereDirectedParticleEmitter(), directions),
	hemispheric: () => new HemisphericParticleEmitter(),
};

export const emitterNames = () => Object.keys(emitters);

/**
 * Fields in a line and lines of fields: 64 in all, each of 8 by 8 pixels.
 */
const fields = 8;

/** How the light is spread over the image: shares of all light, field by field. */
function spread(pixels: Uint8ClampedArray): number[] {
	const sums = new Array<number>(fields * fields).fill(0);
	for (let index = 0; index < width * height; index++) {
		const field = Math.floor(((index % width) / width) * fields) + Math.floor(Math.floor(index / width) / (height / fields)) * fields;
		sums[field]! += pixels[index * 4]!;
	}
	const all = sums.reduce((sum, one) => sum + one, 0);
	// Shares rather than sums, so that two images can be compared even if one is brighter. There
	// has to be some red in the image.
	return sums.map((one) => one / all);
}

async function spreadOf(type: TypeName, name: string, fromInstance: boolean): Promise<number[]> {
	// The rate fills all 1500 places almost at once, and the long life keeps them filled. All
	// three colours are equal, so neither chance nor age changes the light of a particle, and only
	// its place counts.
	const { scene, system } = makeSystem(type, 1500, {
		emitRate: 1e6,
		minLifeTime: 100,
		maxLifeTime: 100,
		minSize: 6,
		maxSize: 6,
		minEmitPower: 5,
		maxEmitPower: 10,
		color1: new Color4(0.03, 0, 0, 1),
		color2: new Color4(0.03, 0, 0, 1),
		colorDead: new Color4(0.03, 0, 0, 1),
	});
	const mesh = MeshBuilder.CreateBox("box", { size: 0.001 }, scene);
	// The emitter is moved, turned on all axes and scaled unevenly, so a mistake in any part of
	// its matrix shifts the light. The box itself stays below a tenth of a unit even when scaled
	// by 60.
	const emitter = fromInstance ? mesh.createInstance("copy") : mesh;
	emitter.position.set(-20, 10, 40);
	emitter.rotation.set(0.4, 0.6, 0.3);
	emitter.scaling.set(60, 40, 60);
	Object.assign(system, { emitter, particleEmitterType: emitters[name]!() });
	const result = spread(await run(scene, 4));
	scene.dispose();
	return result;
}

/**
 * Light that moves is missing in one field and added in another, hence the half: [0.5, 0.5] and
 * [1, 0] give 0.5. Equal images give 0, and those without a common field give 1.
 */
const difference = (a: number[], b: number[]) => a.reduce((sum, one, index) => sum + Math.abs(one - b[index]!), 0) / 2;

/** What part of the light lies elsewhere when the GPU moves the particles, and when another shape emits them. */
export async function tryEmitter(name: string): Promise<{ kinds: number; others: number }> {
	const names = emitterNames();
	// Every second shape is emitted from an instance: "box" from a mesh, "point" from an instance,
	// and so on. The order of `emitters` decides which, and both kinds of system get the same.
	const fromInstance = names.indexOf(name) % 2 === 1;
	const onCpu = await spreadOf("ParticleSystem", name, fromInstance);
	// A box is compared with a sphere, and all others with a box, so a shape never meets itself.
	const other = await spreadOf("ParticleSystem", name === "box" ? "sphere" : "box", false);
	return {
		kinds: difference(onCpu, await spreadOf("GPUParticleSystem", name, fromInstance)),
		others: difference(onCpu, other),
	};
}

// ── What only the GPU does ──

const countLit = (pixels: Uint8ClampedArray) => pixels.filter((value, index) => index % 4 === 0 && value > 0).length;

/** Lit pixels with the usual random textures, and with such as hold one number only. */
export async function tryOneNumber(): Promise<{ usual: number; alike: number }> {
	const { scene, system } = makeSystem("GPUParticleSystem", 500, {
		emitRate: 1e5,
		minLifeTime: 100,
		maxLifeTime: 200,
		minSize: 2,
		maxSize: 12,
		minEmitPower: 100,
		maxEmitPower: 300,
		particleEmitterType: new SphereParticleEmitter(),
	});
	const usual = countLit(await run(scene, 15));
	// 256 texels in one line with four numbers each, all 0.5. Every particle then draws the same
	// place, direction and size, so they cover each other and far fewer pixels are lit.
	const same = () => new RawTexture(new Float32Array(4 * 256).fill(0.5), 256, 1, scene);
	Object.assign(system, { _randomTexture: same(), _randomTexture2: same() });
	// Living particles still carry what they drew from the former textures.
	system.reset();
	const alike = countLit(await run(scene, 15));
	scene.dispose();
	return { usual, alike };
}

/** Two cameras on either side see the same moment; then a million particles. */
export async function tryCrowd(): Promise<{ sides: number[]; count: number; lit: number }> {
	const { scene, system } = makeSpark("GPUParticleSystem");
	// Moves the particle to the right of the first camera, which makes it lie to the left of the
	// one on the opposite side.
	system.worldOffset.x = 60;
	await testEngine.read(scene);
	const sides = [];
	for (const z of [-300, 300]) {
		const camera = new FreeCamera("side", new Vector3(0, 0, z), scene);
		camera.setTarget(Vector3.Zero());
		scene.activeCamera = camera;
		const shares = spread(await testEngine.read(scene));
		// Share of the light in the right half, columns 4 to 7. The grey background counts as
		// well, which pulls both values towards 0.5.
		sides.push(shares.filter((_share, index) => index % fields >= fields / 2).reduce((sum, one) => sum + one, 0));
	}
	// The new capacity has to be there before the resets. At the rate set below, a million
	// particles take a hundredth of a second to be born.
	system._capacity = 1e6;
	system.reset();
	system._reset();
	Object.assign(system, { emitRate: 1e8, minSize: 3, maxSize: 3, particleEmitterType: new SphereParticleEmitter() });
	(system.particleEmitterType as SphereParticleEmitter).radius = 50;
	// `countLit` takes any red for a lit pixel, so the grey background has to go.
	scene.clearColor.set(0, 0, 0, 1);
	await testEngine.read(scene);
	const lit = countLit(await testEngine.read(scene));
	const count = system.getActiveCount();
	scene.dispose();
	return { sides, count, lit };
}

/** Textures that the GPU holds after each of three games with particles. */
export async function countTextures(): Promise<number[]> {
	const counts = [];
	// Frames have to go on after a game has ended, so this scene without particles is drawn in
	// between.
	const other = new Scene(testEngine.engine);
	new FreeCamera("camera", Vector3.Zero(), other);
	for (let game = 0; game < 3; game++) {
		const { scene } = makeSpark("GPUParticleSystem");
		await run(scene, 3);
		scene.dispose();
		// Textures that nobody uses go with one of the next frames.
		for (let frame = 0; frame < 3; frame++) {
			testEngine.engine.beginFrame();
			await testEngine.read(other);
			testEngine.engine.endFrame();
		}
		// Read only after the three frames, when the textures of the ended game have had time to
		// go.
		counts.push((testEngine.engine.renderer as RecoveringRenderer).renderer!.info.memory.textures);
	}
	other.dispose();
	return counts;
}

/** How much of the room for 100,000 particles is copied in each frame for a few of them. */
export async function measureCopies(): Promise<number> {
	const scene = new Scene(testEngine.engine);
	scene.useConstantAnimationDeltaTime = true;
	new FreeCamera("camera", new Vector3(0, 0, -300), scene);
	Object.assign(new GPUParticleSystem("fire", 100_000, scene), { emitRate: 600, minLifeTime: 5, maxLifeTime: 5 }).start();
	// The first frames are not counted, as making the textures may take copies of its own.
	await run(scene, 3);
	let copied = 0;
	const { texSubImage2D } = WebGL2RenderingContext.prototype;
	WebGL2RenderingContext.prototype.texSubImage2D = function (this: WebGL2RenderingContext, ...values: unknown[]) {
		// Counts texels only while an unpack buffer is bound, which means that the data comes from
		// a buffer on the GPU. Values 4 and 5 are the width and height of the copied part.
		copied += this.getParameter(this.PIXEL_UNPACK_BUFFER_BINDING) ? (values[4] as number) * (values[5] as number) : 0;
		return (texSubImage2D as (...values: unknown[]) => void).apply(this, values);
	} as never;
	await run(scene, 1);
	// The prototype is shared by the whole page, so it gets its own method back before anything
	// else is drawn.
	WebGL2RenderingContext.prototype.texSubImage2D = texSubImage2D;
	scene.dispose();
	// As a share of the room: 1,000 copied texels give 0.01.
	return copied / 100_000;
}
