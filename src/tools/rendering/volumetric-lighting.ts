// All cameras of a scene share one volumetric lighting, as they all look through the same air.

import type { Camera, PlainRecord, Scene } from "korvale";
import { normalizeVolumetricLightingConfiguration, VolumetricLightingRenderingPipeline } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { listShown } from "../scene/contents.ts";
import { type EffectSlot, getEffectsCamera } from "./camera-effects.ts";

type Pipeline = VolumetricLightingRenderingPipeline;

/** What a scene's file says while nothing shows it: the effect is off, or this engine can't draw it. */
const stored = new WeakMap<Scene, PlainRecord | null | undefined>();

/** Checked by class name, since a running game has its own copy of the class. */
const find = (camera: Camera | null | undefined): Pipeline | null =>
	(camera?.postProcesses.find((effect) => effect.getClassName() === "VolumetricLightingRenderingPipeline") as Pipeline | undefined) ?? null;

function attach(pipeline: Pipeline | null, camera: Camera): void {
	const previous = find(camera);
	if (previous && previous !== pipeline) {
		camera.detachPostProcess(previous);
	}
	if (pipeline) {
		camera.attachPostProcess(pipeline);
	}
}

function setPipeline(scene: Scene, pipeline: Pipeline | null): void {
	stored.delete(scene);
	for (const camera of listShown(scene, "cameras")) {
		attach(pipeline, camera);
	}
}

/** Its values fit the scene. */
function makePipeline(scene: Scene): Pipeline {
	if (!scene.activeCamera) {
		throw new Error("There is no camera for volumetric lighting.");
	}
	return new VolumetricLightingRenderingPipeline("VolumetricLightingRenderingPipeline", scene, scene.activeCamera);
}

/** What the record lacks is measured in the scene. */
export function applyVolumetricLightingRecord(pipeline: Pipeline, record: PlainRecord): void {
	const scene = pipeline.getScene();
	const camera = pipeline.camera!; // made on one
	const fogEnd = VolumetricLightingRenderingPipeline.GetDefaultFogEnd(scene, camera);
	const fogDensity = VolumetricLightingRenderingPipeline.GetDefaultFogDensity(scene, camera);
	const measured = { fogDensity, fogEnd, screenSpaceShadowMaxDistance: fogEnd };
	pipeline.applyConfiguration(normalizeVolumetricLightingConfiguration({ ...measured, ...record }));
}

/** For edits, which mean all cameras of the scene. */
export function volumetricLightingSlotOf(camera: Camera): EffectSlot<Pipeline> {
	const scene = camera.getScene();
	return {
		owner: scene,
		get effect() {
			return find(scene.activeCamera);
		},
		set effect(next) {
			setPipeline(scene, next);
		},
		make(record) {
			const pipeline = makePipeline(scene);
			if (record) {
				applyVolumetricLightingRecord(pipeline, record);
			}
			return pipeline;
		},
		serialize: (pipeline) => pipeline.serializeConfiguration(),
	};
}

/**
 * Shows the previous camera's volumetric lighting with this one as well. The camera may be new, or may have been restored with an
 * older state.
 */
export function keepVolumetricLighting(previous: Camera | null, camera: Camera): void {
	attach(find(previous), camera);
}

/** A record, or null while the effect is off. */
export const serializeVolumetricLighting = (scene: Scene): PlainRecord | null =>
	find(scene.activeCamera)?.serializeConfiguration() ?? stored.get(scene) ?? null;

/** Shows what the scene's file says. Where the engine can't, the record stays for others. */
export function loadVolumetricLighting(scene: Scene, record: PlainRecord | null | undefined): void {
	setPipeline(scene, null);
	if (record && scene.activeCamera && VolumetricLightingRenderingPipeline.IsSupported(scene.getEngine())) {
		const pipeline = makePipeline(scene);
		setPipeline(scene, pipeline);
		applyVolumetricLightingRecord(pipeline, record);
	} else {
		stored.set(scene, record);
	}
}

// ── Of the edited scene ──

export const getVolumetricLightingRenderingPipeline = (): Pipeline | null => find(getEffectsCamera());

export function isVolumetricLightingSupported({ layout: { preview } }: EditorWindow): boolean {
	const engine = preview.scene?.getEngine();
	return engine ? VolumetricLightingRenderingPipeline.IsSupported(engine) : false;
}

/** Lights or their settings have changed: the next frame shows it. */
export function markVolumetricLightsDirty(): void {
	getVolumetricLightingRenderingPipeline()?.markLightsDirty();
}
