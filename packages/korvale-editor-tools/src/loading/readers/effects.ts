import type { CameraEffect, PlainRecord } from "korvale";
import { buildCameraEffects, keepRenderingPipelinesOrdered } from "../../effects/index.ts";
import { shareEffects } from "../../running-effects.ts";
import type { ExportedScene } from "./index.ts";

/** Gives every camera the effects that it has in the editor. */
export function readEffects({ scene, rootUrl }: ExportedScene): void {
	keepRenderingPipelinesOrdered(scene);
	for (const entry of (scene.metadata?.rendering ?? []) as PlainRecord[]) {
		const camera = scene.getCameraById(entry.cameraId);
		if (camera) {
			buildCameraEffects(scene, camera, entry, rootUrl, ({ className }, error) => {
				console.error(
					`The effect ${className} of camera "${camera.name}" could not be built: ${error instanceof Error ? error.message : error}`,
				);
			});
		}
	}
	shareEffects((scene.activeCamera?.postProcesses ?? []) as CameraEffect[]);
}
