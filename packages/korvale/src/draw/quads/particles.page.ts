// For `particles.page.test.ts`: a steady cloud of particles, before and after one value changes.

import { Color3, Color4, FreeCamera, MeshBuilder, ParticleSystem, PointParticleEmitter, RawTexture, Scene, Vector3 } from "../../index.ts";
import { comparePictures, openTestStage, type TestStage } from "../testStage.page.ts";

const [width, height] = [64, 64];
let stage: TestStage;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestStage(webgpu, width, height);
	stage = opened ?? stage;
	return opened !== null;
}

/** One particle that hardly moves: everything about it is known. */
function makeScene(): { scene: Scene; system: ParticleSystem } {
	const scene = new Scene(stage.engine);
	scene.clearColor = new Color4(0.2, 0.2, 0.2, 1);
	scene.useConstantAnimationDeltaTime = true;
	new FreeCamera("camera", new Vector3(0, 0, -300), scene);
	const system = new ParticleSystem("spark", 1, scene);
	Object.assign(system, {
		emitRate: 1000,
		minLifeTime: 1e5,
		maxLifeTime: 1e5,
		minSize: 80,
		maxSize: 80,
		minEmitPower: 1e-3,
		maxEmitPower: 1e-3,
	});
	system.particleEmitterType = new PointParticleEmitter();
	system.blendMode = ParticleSystem.BLENDMODE_STANDARD;
	system.color1 = system.color2 = new Color4(1, 0.5, 0, 0.8);
	system.start();
	return { scene, system };
}

const quarters = (scene: Scene) => {
	// Four colours, so that every turn shows.
	const texture = new RawTexture(new Uint8Array([255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255]), 2, 2, scene);
	return texture;
};

type Change = (system: ParticleSystem, scene: Scene) => void;
const again = (system: ParticleSystem) => system.reset();
const changes: Record<string, Change> = {
	worldOffset: (system) => system.worldOffset.set(30, 0, 0),
	emitter: (system) => {
		system.emitter = new Vector3(0, 40, 0);
		again(system);
	},
	isLocal: (system, scene) => {
		const mesh = MeshBuilder.CreateBox("box", { size: 1 }, scene);
		Object.assign(system, { isLocal: true, emitter: mesh });
		mesh.position.x = 40;
	},
	size: (system) => {
		system.minSize = system.maxSize = 30;
		again(system);
	},
	color1: (system) => system.color1.set(0, 0, 1, 1),
	blendOneOne: (system) => (system.blendMode = ParticleSystem.BLENDMODE_ONEONE),
	blendAdd: (system) => (system.blendMode = ParticleSystem.BLENDMODE_ADD),
	blendMultiply: (system) => (system.blendMode = ParticleSystem.BLENDMODE_MULTIPLY),
	blendMultiplyAdd: (system) => (system.blendMode = ParticleSystem.BLENDMODE_MULTIPLYADD),
	texture: (system, scene) => (system.particleTexture = quarters(scene)),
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
	colorGradient: (system) => system.addColorGradient(0, new Color4(0, 1, 0, 1)),
	fog: (_system, scene) => Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogStart: 0, fogEnd: 400, fogColor: new Color3(1, 1, 1) }),
	isBillboardBased: (system) => (system.isBillboardBased = false),
	billboardY: (system, scene) => {
		system.billboardMode = ParticleSystem.BILLBOARDMODE_Y;
		scene.activeCamera!.position.y = 250;
		(scene.activeCamera as FreeCamera).setTarget(Vector3.Zero());
	},
	stretched: (system) => {
		system.billboardMode = ParticleSystem.BILLBOARDMODE_STRETCHED;
		system.minEmitPower = system.maxEmitPower = 1000;
		again(system);
	},
	particlesEnabled: (_system, scene) => (scene.particlesEnabled = false),
	disposal: (system) => system.dispose(),
};

export const changeNames = () => Object.keys(changes);

export async function tryChange(name: string): Promise<{ changed: number; still: number }> {
	const { scene, system } = makeScene();
	await stage.read(scene);
	const before = await stage.read(scene);
	const still = comparePictures(before, await stage.read(scene));
	changes[name]!(system, scene);
	await stage.read(scene);
	const changed = comparePictures(before, await stage.read(scene));
	scene.dispose();
	return { changed, still };
}
