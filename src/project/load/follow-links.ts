import type { Scene } from "korvale";
import { renewLinkedCasters } from "../../tools/light/casters.ts";
import { limitShadowsByRange } from "../../tools/light/shadows.ts";
import { updateIblShadowsRenderPipeline } from "../../tools/rendering/ibl-shadows.ts";
import { drawMenusOnce } from "../../tools/scene/menus.ts";
import { followMaterials } from "../reload/material-copies.ts";
import { renewHeldMeshes } from "./renew-meshes.ts";

/**
 * Lets the scene follow what its links show, once all are read that are to be read: each of these goes through the whole scene, and
 * there may be hundreds of links.
 */
export async function followLinks(scene: Scene): Promise<void> {
	renewLinkedCasters(scene);
	limitShadowsByRange(scene);
	updateIblShadowsRenderPipeline(scene);
	renewHeldMeshes(scene);
	drawMenusOnce(scene);
	await followMaterials(scene, new Set());
}
