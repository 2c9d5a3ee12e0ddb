import type { AbstractMesh, Scene } from "korvale";
import { findEffect, iblShadowsKind } from "korvale-editor-tools";
import { isAnyGaussianSplattingMesh, isMesh } from "../guards/nodes.ts";
import { listShown } from "../scene/contents.ts";

/**
 * Makes the meshes that cast shadows of any light cast environment shadows, too. Their positions and the environment's rotation
 * are followed automatically.
 */
export function updateIblShadowsRenderPipeline(scene: Scene): void {
	const pipelines = listShown(scene, "cameras")
		.map((camera) => findEffect(iblShadowsKind, camera))
		.filter((pipeline) => pipeline !== null);
	if (pipelines.length === 0) {
		return;
	}
	const casters = new Set<AbstractMesh>();
	for (const light of listShown(scene, "lights")) {
		for (const mesh of light.getShadowGenerator()?.getShadowMap()?.renderList ?? []) {
			if (isMesh(mesh) && !isAnyGaussianSplattingMesh(mesh)) {
				casters.add(mesh);
			}
		}
	}
	for (const pipeline of pipelines) {
		pipeline.setShadowCasters(casters);
	}
}
