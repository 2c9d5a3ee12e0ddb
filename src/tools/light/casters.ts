import type { AbstractMesh, Light, ObjectLists, Scene } from "korvale";
import { isAnyGaussianSplattingMesh } from "../guards/nodes.ts";
import { isLinked, listOwn, listShown } from "../scene/contents.ts";
import { isOverlay } from "../scene/overlay.ts";

// Each light with shadows has a list of the meshes that cast them. Which of the scene's own meshes these are, the user
// chooses, and the scene's files say. What links show has no such choice here: it casts shadows in the light of the scene's
// own lights, unless it casts none in its own scene. The lights of a link know the meshes of their own scene only.

/** Meshes of linked scenes that cast no shadows there: a sky, a lampshade. */
const shadowless = new WeakSet<AbstractMesh>();

/** The live lists of some lights. One that has none draws all meshes. */
export const getShadowLists = (lights: readonly Light[]): AbstractMesh[][] =>
	lights
		.flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])])
		.map((generator) => generator.getShadowMap()?.renderList)
		.filter((list) => list != null);

export const getOwnShadowLists = (scene: Scene): AbstractMesh[][] => getShadowLists(listOwn(scene, "lights"));

/** All that casts shadows of a new light. */
export const listCasters = (scene: Scene): AbstractMesh[] =>
	listShown(scene, "meshes").filter((mesh) => !isAnyGaussianSplattingMesh(mesh) && !isOverlay(mesh) && !shadowless.has(mesh));

/** Notes what casts no shadows in a linked scene that was just read. Where no light has shadows, nobody has left anything out. */
export function noteShadowless({ lights, meshes }: ObjectLists): void {
	const lists = getShadowLists(lights);
	const casters = new Set(lists.flat());
	for (const mesh of lists.length > 0 ? meshes.filter((mesh) => !casters.has(mesh)) : []) {
		shadowless.add(mesh);
	}
}

/** Gives the scene's own lights the casters that its links show now, in place of those that they have shown. */
export function renewLinkedCasters(scene: Scene): void {
	const lists = getOwnShadowLists(scene);
	const linked = lists.length > 0 ? listCasters(scene).filter(isLinked) : [];
	for (const list of lists) {
		// In place: steps of the history hold these lists.
		let count = 0;
		for (const mesh of list) {
			if (!isLinked(mesh)) {
				list[count++] = mesh;
			}
		}
		list.length = count;
		for (const mesh of linked) {
			list.push(mesh);
		}
	}
}
