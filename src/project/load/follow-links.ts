import type { Scene } from "korvale";
import { renewCasters } from "../../tools/light/casters.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { updateIblShadowsRenderPipeline } from "../../tools/rendering/ibl-shadows.ts";
import { drawMenusOnce } from "../../tools/scene/menus.ts";
import { followMaterials } from "../reload/material-copies.ts";
import { renewHeldMeshes } from "./renew-meshes.ts";

/**
 * Updates everything in the scene that depends on the contents of links. Call it once after all links were read, since each step
 * iterates over the whole scene.
 */
export function followLinks(scene: Scene): void {
	renewCasters(scene);
	limitShadowsByRange(scene);
	updateIblShadowsRenderPipeline(scene);
	renewHeldMeshes(scene);
	drawMenusOnce(scene);
	followMaterials(scene, new Set());
}
