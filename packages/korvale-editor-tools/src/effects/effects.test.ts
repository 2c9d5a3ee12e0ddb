/*
 * Checks that effects survive saving and loading, and that they end up in a fixed order on their
 * camera. The tests under `describe.each` run for each entry of `effectKinds`, so a kind that is
 * added there is covered at once. Scene and camera are new for each test, on a `NullEngine`, which
 * needs no graphics. The tests of the order render the scene before they look at the camera's
 * list.
 */
import { type CameraEffect, FreeCamera, MeshBuilder, NullEngine, type PlainRecord, Scene, Vector3 } from "korvale";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { defaultPipelineKind } from "./default-pipeline.ts";
import { applyEffectRecord, type EffectKind, parseEffect, serializeEffect } from "./effect-kind.ts";
import { effectKinds } from "./index.ts";
import { lightScatteringKind } from "./light-scattering.ts";
import { keepRenderingPipelinesOrdered } from "./order.ts";

let scene: Scene;
let camera: FreeCamera;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	camera = new FreeCamera("camera", Vector3.Zero(), scene);
	MeshBuilder.CreateBox("box", { size: 1 }, scene);
});

/**
 * The result must differ but keep its type and length, or `applyEffectRecord` would refuse it: 0.3
 * becomes 3.3, and [0, 0] becomes [0.5, 0.5]. Other kinds of values, such as strings, stay as they
 * are.
 */
const change = (value: unknown): unknown => {
	if (Array.isArray(value)) {
		return value.map((number) => number + 0.5);
	}
	return typeof value === "boolean" ? !value : typeof value === "number" ? value + 3 : value;
};

/** All stages on: those that are off say nothing of themselves. */
const isSwitch = (key: string) => /Enabled$/.test(key);

test("light scatters from a mesh that is seen, not from the shape at which others collide", () => {
	// The box was made before the lamp, so simply taking the first mesh would fail this test.
	const [box] = scene.meshes;
	box!.metadata = { isCollisionMesh: true };
	const lamp = MeshBuilder.CreateBox("lamp", { size: 1 }, scene);
	expect(parseEffect(lightScatteringKind, scene, camera, {}, null).mesh).toBe(lamp);
});

describe.each(effectKinds.map((kind) => ({ kind, name: kind.className })))("$name", ({ kind }) => {
	const parse = (record: PlainRecord) => parseEffect(kind, scene, camera, record, null);

	test("every value of a record reaches the effect, and comes back in the same order", () => {
		const first = parse(Object.fromEntries(kind.fields.filter(({ key }) => isSwitch(key)).map(({ key }) => [key, true])));
		const record = serializeEffect(kind, first);
		const onlyWritten = new Set(kind.fields.filter(({ isOnlyWritten }) => isOnlyWritten).map(({ key }) => key));
		// Switches stay on, because the values of a disabled stage would be missing from the
		// second record. Keys that are only written keep their value, because a changed one would
		// be ignored and not come back.
		const other = Object.fromEntries(
			Object.entries(record).map(([key, value]) => [key, isSwitch(key) || onlyWritten.has(key) ? value : change(value)]),
		);
		first.dispose();
		// Compared as text, because `toEqual` ignores the order of keys.
		expect(JSON.stringify(serializeEffect(kind, parse(other)))).toBe(JSON.stringify(other));
		// Guards against a field with a wrong path, which would otherwise just be absent from both
		// records. Textures are exempt: without a root URL, none is loaded.
		expect(Object.keys(record)).toEqual(kind.fields.filter(({ isTexture }) => !isTexture).map(({ key }) => key));
	});

	test("a damaged record says what is wrong with it, and leaves no effect behind", () => {
		// An object fits neither a number, a boolean nor a list of numbers. `toThrow` looks for
		// the key within the message.
		const { key } = kind.fields.find(({ isOnlyWritten }) => !isOnlyWritten)!;
		expect(() => parse({ [key]: { some: "thing" } })).toThrow(key);
		expect(camera.postProcesses).toEqual([]);
	});
});

test("a default pipeline written before some of its keys existed takes the values of that time", () => {
	const pipeline = parseEffect(defaultPipelineKind, scene, camera, { imageProcessingEnabled: true, exposure: 2 }, null);
	// `lensSize` comes from `make`, `exposure` from the record, and the others from the fallbacks
	// of the fields.
	expect(serializeEffect(defaultPipelineKind, pipeline)).toMatchObject({
		exposure: 2,
		vignetteEnabled: false,
		vignetteColor: [0, 0, 0, 1],
		vignetteWeight: 0.3,
		aberrationAmount: 10,
		radialIntensity: 1,
		direction: [0, 0],
		centerPosition: [0, 0],
		colorGradingWithGreenDepth: true,
		midtonesHue: 30,
		midtonesSaturation: 0,
		lensSize: 512,
	});
});

test("a stage that is off says nothing, takes nothing, and has its values when it is on again", () => {
	const pipeline = parseEffect(defaultPipelineKind, scene, camera, { imageProcessingEnabled: true, exposure: 2 }, null);
	pipeline.imageProcessingEnabled = false;
	expect(serializeEffect(defaultPipelineKind, pipeline)).not.toHaveProperty("exposure");
	// The 5 is skipped because the stage is off, so the 2 from before is still there afterwards.
	applyEffectRecord(defaultPipelineKind, pipeline, { imageProcessingEnabled: false, exposure: 5 }, null);
	pipeline.imageProcessingEnabled = true;
	expect(pipeline.imageProcessing?.exposure).toBe(2);
});

test("effects keep their order, whichever is switched on first", () => {
	keepRenderingPipelinesOrdered(scene);
	const make = (kind: EffectKind): CameraEffect => kind.make(scene, camera, null);
	const forwards = effectKinds.map(make).map((effect) => effect.getClassName());
	scene.render();
	const order = camera.postProcesses.map((effect) => effect.getClassName());
	// Loops over a copy, because `dispose` takes the effect out of the list.
	for (const effect of camera.postProcesses.slice()) {
		effect.dispose();
	}
	effectKinds.toReversed().map(make);
	scene.render();
	expect(camera.postProcesses.map((effect) => effect.getClassName())).toEqual(order);
	// Without this, effects that never reached the camera would go unnoticed, as two equally
	// incomplete lists match.
	expect(order.toSorted()).toEqual(forwards.toSorted());
});

test("an effect that is missing in the order is reported once, and works after the others", () => {
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	keepRenderingPipelinesOrdered(scene);
	// The stranger is made first, so its place at the end can't come from the order of creation.
	const [stranger, known] = effectKinds.map((kind): CameraEffect => kind.make(scene, camera, null));
	stranger!.getClassName = () => "Kaleidoscope";
	// Rendered twice to show that the second frame doesn't repeat the warning; the check below
	// expects exactly one call.
	scene.render();
	scene.render();
	expect(camera.postProcesses.at(-1)).toBe(stranger);
	expect(camera.postProcesses).toContain(known);
	expect(warn.mock.calls).toEqual([[expect.stringContaining('"Kaleidoscope"')]]);
	warn.mockRestore();
});
