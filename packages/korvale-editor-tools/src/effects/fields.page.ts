// Every value of every effect, changed in a small scene that has something for each of them to act on.

import {
	type CameraEffect,
	Color3,
	Color4,
	DirectionalLight,
	FreeCamera,
	MeshBuilder,
	PBRMaterial,
	Scene,
	ShadowGenerator,
	StandardMaterial,
	Vector3,
} from "korvale";
import { openTestEngine, type TestEngine } from "../../../korvale/src/draw/testEngine.page.ts";
import { type EffectField, type EffectKind, effectKinds } from "./index.ts";

const [width, height] = [96, 72];

function buildScene({ engine }: TestEngine) {
	const scene = new Scene(engine);
	scene.clearColor = new Color4(0.3, 0.5, 0.7, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 1.5, -6), scene);
	camera.setTarget(new Vector3(0, 0.6, 0));
	camera.minZ = 0.1;
	camera.maxZ = 60;
	const sun = new DirectionalLight("sun", new Vector3(-0.5, -1, 0.6), scene);
	sun.position.set(5, 10, -6);
	const floor = MeshBuilder.CreateGround("floor", { width: 14, height: 14 }, scene);
	const mirror = new PBRMaterial("mirror", scene);
	[mirror.metallic, mirror.roughness] = [1, 0.15];
	floor.material = mirror;
	floor.receiveShadows = true;
	const casters = [-1.6, 0, 1.6].map((x, index) => {
		const box = MeshBuilder.CreateBox("box", { width: 0.7, height: 1 + index * 0.5, depth: 0.7 }, scene);
		box.position.set(x, 0.5 + index * 0.25, index * 2 - 2);
		const material = new StandardMaterial("box", scene);
		material.diffuseColor = [new Color3(0.9, 0.2, 0.1), new Color3(0.9, 0.9, 0.9), new Color3(0.1, 0.4, 0.9)][index]!;
		if (index === 1) {
			material.emissiveColor = new Color3(0.8, 0.8, 0.2);
		}
		box.material = material;
		return box;
	});
	new ShadowGenerator(256, sun).getShadowMap()!.renderList!.push(...casters);
	return { scene, camera, casters };
}

/** IBL shadows need an environment map, and some values of reflections a floor of their own: they are tested beside their passes. */
const withOwnTests = new Set(["IblShadowsRenderPipeline", "SSRRenderingPipeline"]);

/** Counts that say how often something is done, or what the image can't show. */
const silent = new Set(["samples", "fromLinearSpace"]);

/** Where the usual next value would show too little in an image this small. */
const telling: Record<string, unknown> = {
	bloomThreshold: 0.3,
	bloomWeight: 1,
	bloomKernel: 400,
	bloomScale: 0.1,
	ditheringIntensity: 0.1,
	toneMappingType: 3,
	focusDistance: 3000,
	lensSize: 5,
	fStop: 30,
	focalLength: 1,
	depthOfFieldBlurLevel: 2,
	glowLayerBlurKernelSize: 200,
	direction: [1, 0],
	maxZ: 3,
};

/** Values that a field shows with when another one has left its default. */
const preparations: Record<string, Record<string, unknown>> = {
	Hue: { Density: 60 },
	colorCurvesEnabled: { globalSaturation: -100 },
	useCustomMeshPosition: { customMeshPosition: [2, 3, 4] },
	customMeshPosition: { useCustomMeshPosition: true },
};

function hold(effect: CameraEffect, { key, property = key }: EffectField) {
	const names = property.split(".");
	const name = names.pop()!; // never empty
	const holder = names.reduce((object: unknown, part) => (object as Record<string, unknown>)[part], effect) as Record<string, unknown>;
	return { holder, name };
}

function write(effect: CameraEffect, field: EffectField, value: unknown) {
	const { holder, name } = hold(effect, field);
	const present = holder[name] as { constructor: { FromArray(array: number[]): unknown }; copyFrom?(other: unknown): void };
	Array.isArray(value) ? present.copyFrom!(present.constructor.FromArray(value)) : (holder[name] = value);
}

function read(effect: CameraEffect, field: EffectField): unknown {
	const { holder, name } = hold(effect, field);
	const value = holder[name] as { asArray?(): number[] };
	return value?.asArray?.() ?? value;
}

function nextValue(key: string, value: unknown): unknown {
	if (key in telling) {
		return telling[key];
	}
	if (Array.isArray(value)) {
		return value.map((number) => number + 0.4);
	}
	return typeof value === "boolean" ? !value : value === 0 ? 80 : (value as number) * 2;
}

export const listKinds = (): string[] => effectKinds.map(({ className }) => className).filter((name) => !withOwnTests.has(name));

/** The values of an effect that change nothing in the image. */
export async function findSilentValues(className: string): Promise<string[]> {
	const testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
	const { scene, camera, casters } = buildScene(testEngine);
	const kind: EffectKind = effectKinds.find((kind) => kind.className === className)!;
	const effect = kind.make(scene, camera, null);
	const fields = kind.fields.filter(({ isTexture, isOnlyWritten }) => !isTexture && !isOnlyWritten);
	for (const field of fields.filter(({ key }) => key.endsWith("Enabled") && key !== "colorGradingEnabled")) {
		write(effect, field, true);
	}
	/** All that is accumulated over frames; things have moved a little before the last one. */
	const shoot = async () => {
		casters[1]!.position.x = 0;
		await testEngine.read(scene);
		while (testEngine.engine.renderer?.isAccumulating?.(scene)) {
			scene.render();
		}
		casters[1]!.position.x = 0.2;
		return testEngine.read(scene);
	};
	const wrong: string[] = [];
	for (const field of fields) {
		if (silent.has(field.key) || field.key === "colorGradingEnabled" || field.key === "colorGradingWithGreenDepth") {
			continue;
		}
		const prepared = Object.entries(preparations).find(([suffix]) => field.key.endsWith(suffix));
		const companions = Object.entries(prepared?.[1] ?? {}).map(([suffix, value]) => {
			const companion = fields.find(({ key }) => key === field.key.replace(prepared![0], suffix))!;
			const before = read(effect, companion);
			write(effect, companion, value);
			return () => write(effect, companion, before);
		});
		const value = read(effect, field);
		const before = await shoot();
		write(effect, field, nextValue(field.key, value));
		const after = await shoot();
		write(effect, field, value);
		for (const restore of companions) {
			restore();
		}
		if (!before.some((value, index) => Math.abs(value - after[index]!) > 2)) {
			wrong.push(field.key);
		}
	}
	testEngine.engine.dispose();
	return wrong;
}

/** Any of these may be typed into a field. Gives the values after which the previous image didn't come back. */
export async function tryWildValues(className: string): Promise<string[]> {
	const testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
	const { scene, camera } = buildScene(testEngine);
	const kind: EffectKind = effectKinds.find((kind) => kind.className === className)!;
	const effect = kind.make(scene, camera, null);
	const fields = kind.fields.filter(({ isTexture }) => !isTexture);
	for (const field of fields.filter(({ key }) => key.endsWith("Enabled") && key !== "colorGradingEnabled")) {
		write(effect, field, true);
	}
	const shoot = async () => {
		await testEngine.read(scene);
		while (testEngine.engine.renderer?.isAccumulating?.(scene)) {
			scene.render();
		}
		return testEngine.read(scene);
	};
	const before = await shoot();
	const wrong: string[] = [];
	for (const field of fields) {
		const value = read(effect, field);
		if (typeof value !== "number") {
			continue;
		}
		for (const wild of [0, -1, 1_000_000]) {
			write(effect, field, wild);
			await testEngine.read(scene);
		}
		write(effect, field, value);
		const after = await shoot();
		const far = before.reduce((count, value, index) => count + (Math.abs(value - after[index]!) > 12 ? 1 : 0), 0);
		if (far > before.length / 200) {
			wrong.push(field.key);
		}
	}
	testEngine.engine.dispose();
	return wrong;
}

/** What the GPU holds after the second and after the twentieth round of switching cameras and all effects. */
export async function workLong(): Promise<{ early: object; late: object }> {
	const testEngine = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
	const { scene, camera } = buildScene(testEngine);
	const other = new FreeCamera("other", new Vector3(1, 1.5, -6), scene);
	other.minZ = 0.1;
	const { renderer } = testEngine.engine.renderer as unknown as { renderer: { info: { memory: Record<string, number> } } };
	const round = async () => {
		for (const active of [camera, other]) {
			scene.activeCamera = active;
			const effects = effectKinds.map((kind) => kind.make(scene, active, null));
			await testEngine.read(scene);
			for (const effect of effects) {
				effect.dispose();
			}
			await testEngine.read(scene);
		}
	};
	const measure = () => {
		const { geometries, textures, programs } = renderer.info.memory;
		return { geometries, textures, programs };
	};
	await round();
	await round();
	const early = measure();
	for (let index = 0; index < 18; index++) {
		await round();
	}
	const late = measure();
	testEngine.engine.dispose();
	return { early, late };
}
