/*
 * Checks that the cameras of a scene share a single volumetric lighting, that missing values are
 * measured, and that a record survives an engine that can't draw it. Each test gets a new scene
 * with a box of size 100 and two cameras 500 away from its centre. That scene is registered as the
 * edited one, because the getter without arguments looks at the edited scene's active camera.
 */
import { FreeCamera, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { beforeEach, expect, test } from "vitest";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { parseVolumetricLightingRenderingPipeline } from "../plugins/volumetric-lighting.ts";
import { editEffectsOf } from "./camera-effects.ts";
import {
	getVolumetricLightingRenderingPipeline,
	keepVolumetricLighting,
	loadVolumetricLighting,
	serializeVolumetricLighting,
	volumetricLightingSlotOf,
} from "./volumetric-lighting.ts";

let scene: Scene;
let cameras: FreeCamera[];

beforeEach(() => {
	scene = new Scene(new NullEngine());
	MeshBuilder.CreateBox("box", { size: 100 }, scene);
	cameras = ["one", "other"].map((name) => new FreeCamera(name, new Vector3(0, 0, -500), scene));
	editEffectsOf(scene);
});

function lookThrough(camera: FreeCamera) {
	// This must come before the switch: afterwards the active camera would already be the new one,
	// and there would be nothing to take over.
	keepVolumetricLighting(scene.activeCamera, camera);
	scene.activeCamera = camera;
}

test("it stays on from camera to camera, is off for all, and undo brings back the very same one", () => {
	const slot = volumetricLightingSlotOf(cameras[0]!);
	const pipeline = slot.make();
	slot.effect = pipeline;
	// This camera didn't exist when the effect was set, so it can only get the pipeline by being
	// looked through.
	const later = new FreeCamera("later", Vector3.Zero(), scene);
	for (const camera of [cameras[1]!, later]) {
		lookThrough(camera);
		expect(getVolumetricLightingRenderingPipeline()).toBe(pipeline);
		expect(pipeline.camera).toBe(camera);
	}
	cameras[0]!.dispose();
	expect(pipeline.isDisposed).toBe(false);
	// Switching off detaches the pipeline without disposing it, which is why the same object can
	// be attached again below.
	slot.effect = null;
	expect(scene.cameras.flatMap(({ postProcesses }) => postProcesses)).toEqual([]);
	expect(serializeVolumetricLighting(scene)).toBeNull();
	slot.effect = pipeline;
	expect(getVolumetricLightingRenderingPipeline()).toBe(pipeline);
	pipeline.dispose();
	expect(scene.cameras.flatMap(({ postProcesses }) => postProcesses)).toEqual([]);
});

test("what a record lacks is measured in the scene, and the record stays as it is", () => {
	const record = { intensity: 2, fogEnd: null };
	const editor = { layout: { preview: { scene } } } as EditorWindow; // nothing else is asked for
	const { configuration } = parseVolumetricLightingRenderingPipeline(editor, record);
	expect(configuration.intensity).toBe(2);
	// A null in the record counts as a value and hides the measured one, so the result is 1000 and
	// not the distance expected below.
	expect(configuration.fogEnd).toBe(1000);
	// The record has no such key, so it is measured: 500 to the centre of the box plus half its
	// diagonal, about 586.6.
	expect(configuration.screenSpaceShadowMaxDistance).toBeCloseTo(500 + Math.sqrt(3) * 50);
	expect(record).toEqual({ intensity: 2, fogEnd: null });
});

test("an engine that can't draw it keeps the record for others", () => {
	// For an engine that reports WebGPU the effect must count as unsupported, so loading only
	// stores the record.
	Object.defineProperty(scene.getEngine(), "isWebGPU", { value: true });
	const record = { intensity: 2 };
	loadVolumetricLighting(scene, record);
	expect(getVolumetricLightingRenderingPipeline()).toBeNull();
	expect(serializeVolumetricLighting(scene)).toBe(record);
});
