import { ClusteredLightContainer, type Light, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isClusteredLightContainer } from "../guards/nodes.ts";
import { giveNewIds } from "../new-ids.ts";
import { listShown } from "../scene/contents.ts";

/** Lights that are drawn together, in clusters. Each scene of the editor has one such container. */
export type LightCluster = ClusteredLightContainer;

export const createLightCluster = (scene: Scene): LightCluster =>
	giveNewIds(new ClusteredLightContainer("Clustered Light Container", [], scene));

export const canBeClustered = (light: Light): boolean => ClusteredLightContainer.IsLightSupported(light);

/** Whether a light hangs in the viewport's clustered container, and so stands in no list of the scene. */
export function isClusteredLight(light: Light, editor: EditorWindow): boolean {
	return editor.layout.preview.clusteredLightContainer?.lights.includes(light) ?? false;
}

export const findLightCluster = (scene: Scene): LightCluster | undefined => listShown(scene, "lights").find(isClusteredLightContainer);

/** All lights of a scene, including clustered ones, which aren't in its lists. */
export function getAllLights(scene: Scene): Light[] {
	const isContainer = (light: Light): boolean => isClusteredLightContainer(light);
	return [...listShown(scene, "lights").filter((light) => !isContainer(light)), ...(findLightCluster(scene)?.lights ?? [])];
}
