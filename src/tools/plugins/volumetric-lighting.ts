/*
 * Lets plug-ins create, dispose, save and restore the volumetric lighting. The pipeline sits in a
 * slot that belongs to a camera: creating fills the slot of the preview's active camera, and
 * disposing empties the slot of the camera that the pipeline is on. The configuration functions
 * take another way, through the scene of the effects camera.
 */
import type { PlainRecord } from "korvale";
import type { VolumetricLightingRenderingPipeline as Pipeline } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getEffectsCamera } from "../rendering/camera-effects.ts";
import {
	applyVolumetricLightingRecord,
	getVolumetricLightingRenderingPipeline,
	loadVolumetricLighting,
	serializeVolumetricLighting,
	volumetricLightingSlotOf,
} from "../rendering/volumetric-lighting.ts";

export function disposeVolumetricLightingRenderingPipeline(): void {
	const pipeline = getVolumetricLightingRenderingPipeline();
	if (pipeline) {
		// The slot is emptied first, so that it doesn't hold a pipeline that is already disposed.
		volumetricLightingSlotOf(pipeline.camera!).effect = null; // it is on one
		pipeline.dispose();
	}
}

/** One that is there already must be disposed before. */
export function createVolumetricLightingRenderingPipeline({ layout: { preview } }: EditorWindow): Pipeline {
	// A preview without a scene and a scene without an active camera end in the same error.
	const camera = preview.scene?.activeCamera;
	if (!camera) {
		throw new Error("There is no camera for volumetric lighting.");
	}
	const slot = volumetricLightingSlotOf(camera);
	const pipeline = slot.make();
	slot.effect = pipeline;
	return pipeline;
}

export const serializeVolumetricLightingRenderingPipeline = (): PlainRecord | null =>
	getVolumetricLightingRenderingPipeline()?.serializeConfiguration() ?? null;

/** Gives the effect the values of a record; there is one afterwards. */
export function parseVolumetricLightingRenderingPipeline(editor: EditorWindow, record: PlainRecord): Pipeline {
	// An existing pipeline is reused, so the error about a missing camera can only come from here
	// when there is none yet.
	const pipeline = getVolumetricLightingRenderingPipeline() ?? createVolumetricLightingRenderingPipeline(editor);
	applyVolumetricLightingRecord(pipeline, record);
	return pipeline;
}

/** The one configuration of all cameras; null while the effect is off. */
export function getVolumetricLightingRenderingPipelineConfiguration(): PlainRecord | null {
	const scene = getEffectsCamera()?.getScene();
	return scene ? serializeVolumetricLighting(scene) : null;
}

export function setVolumetricLightingRenderingPipelineConfiguration(record: PlainRecord | null | undefined): void {
	const scene = getEffectsCamera()?.getScene();
	// Without a camera the record is dropped silently. With one, null and undefined are passed on
	// as they are.
	if (scene) {
		loadVolumetricLighting(scene, record);
	}
}
