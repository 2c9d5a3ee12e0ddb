/*
 * Builds the effects of a newly loaded scene from its metadata: first those of each camera, then
 * one volumetric lighting pipeline that is attached to all cameras. `shareEffectsOf` comes last,
 * when the pipelines exist.
 */
import { GetReason, type PlainRecord } from "korvale";
import { buildCameraEffects, keepRenderingPipelinesOrdered } from "../../effects/index.ts";
import { shareEffectsOf } from "../../running-effects.ts";
import { VolumetricLightingRenderingPipeline } from "../../volumetric-lighting/pipeline.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** Creates the effects that each camera has in the editor. */
export function readEffects({ scene, rootUrl, former }: ExportedScene): void {
	if (former) {
		return;
	}
	keepRenderingPipelinesOrdered(scene);
	for (const entry of (scene.metadata?.rendering ?? []) as PlainRecord[]) {
		const camera = scene.getCameraById(entry.cameraId);
		// Entries whose camera isn't in the scene are skipped.
		if (camera) {
			// Failures arrive in this callback, which logs the effect and its camera.
			buildCameraEffects(scene, camera, entry, rootUrl, ({ className }, error) => {
				console.error(`The effect ${className} of camera "${camera.name}": ${GetReason(error)}`);
			});
		}
	}
	const configuration: PlainRecord | null = scene.metadata?.volumetricLightingRenderingPipelineConfiguration ?? null;
	const { activeCamera } = scene;
	// The pipeline is constructed with the active camera, so without one, or without support by
	// the engine, there is no volumetric lighting.
	if (configuration && activeCamera && VolumetricLightingRenderingPipeline.IsSupported(scene.getEngine())) {
		const pipeline = new VolumetricLightingRenderingPipeline("VolumetricLightingRenderingPipeline", scene, activeCamera);
		pipeline.applyConfiguration(configuration);
		// All cameras share the scene's volumetric lighting.
		for (const camera of scene.cameras) {
			camera.attachPostProcess(pipeline);
		}
	}
	shareEffectsOf(scene);
}
