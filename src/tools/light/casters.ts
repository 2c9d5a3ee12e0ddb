import type { AbstractMesh, Light, ObjectLists, Scene } from "korvale";
import { isAnyGaussianSplattingMesh } from "../guards/nodes.ts";
import { getOwner, isLinked, listOwn, listShown } from "../scene/contents.ts";
import { isOverlay } from "../scene/overlay.ts";

// Each light with shadows has a list of the meshes that cast them. For the scene's own meshes the user chooses, and the scene's
// files store that. Linked meshes always cast shadows from the scene's own lights, unless they cast none in their own scene. The
// lights of a linked scene only affect meshes of that scene.

/** Meshes of linked scenes that cast no shadows there: a sky, a lampshade. */
const shadowless = new WeakSet<AbstractMesh>();

/** The arrays that the shadow maps of some lights use. A light without one draws all meshes. */
export const getShadowLists = (lights: readonly Light[]): AbstractMesh[][] =>
	lights
		.flatMap((light) => [...(light.getShadowGenerators()?.values() ?? [])])
		.map((generator) => generator.getShadowMap()?.renderList)
		.filter((list) => list != null);

export const getOwnShadowLists = (scene: Scene): AbstractMesh[][] => getShadowLists(listOwn(scene, "lights"));

/** The meshes that cast shadows from a new light. */
export const listCasters = (scene: Scene): AbstractMesh[] =>
	listShown(scene, "meshes").filter((mesh) => !isAnyGaussianSplattingMesh(mesh) && !isOverlay(mesh) && !shadowless.has(mesh));

/** Lets a mesh that comes later cast shadows: from the lights of its own scene, and from those of the edited one. */
export function addCaster(mesh: AbstractMesh): void {
	const owners = [null, getOwner(mesh)];
	for (const list of getShadowLists(listShown(mesh.getScene(), "lights").filter((light) => owners.includes(getOwner(light))))) {
		list.push(mesh);
	}
}

/** Call this before a script of somebody who doesn't think of shadows, and the returned function after it: what it has made casts some. */
export function followNewCasters(scene: Scene): () => void {
	const known = new Set(listCasters(scene));
	const lists = getOwnShadowLists(scene);
	return () => {
		const added = listCasters(scene).filter((mesh) => !known.has(mesh));
		for (const list of lists) {
			const present = new Set(list);
			for (const mesh of added.filter((mesh) => !present.has(mesh))) {
				list.push(mesh);
			}
		}
	};
}

/** Remembers which meshes cast no shadows in a linked scene. If that scene has no shadows at all, none was excluded on purpose. */
export function noteShadowless({ lights, meshes }: ObjectLists): void {
	const lists = getShadowLists(lights);
	const casters = new Set(lists.flat());
	for (const mesh of lists.length > 0 ? meshes.filter((mesh) => !casters.has(mesh)) : []) {
		shadowless.add(mesh);
	}
}

/** The meshes that there were when a list left the scene, with its light or because that got other shadows. */
const formerMeshes = new WeakMap<AbstractMesh[], WeakSet<AbstractMesh>>();

/** Call it before lights, or their shadows, are taken out of the scene. */
export function noteCasters(lights: readonly Light[]): void {
	for (const list of getShadowLists(lights)) {
		formerMeshes.set(list, new WeakSet(listShown(lights[0]!.getScene(), "meshes"))); // a list belongs to a light
	}
}

/**
 * Updates the shadow casters of the scene's own lights after the linked objects have changed, or after lights or shadows have come
 * back: meshes that have come meanwhile cast shadows, too.
 */
export function renewCasters(scene: Scene): void {
	const lists = getOwnShadowLists(scene);
	const all = lists.length > 0 ? listCasters(scene) : [];
	for (const list of lists) {
		const own = new Set(list.filter((mesh) => !isLinked(mesh)));
		const former = formerMeshes.get(list);
		formerMeshes.delete(list);
		const joining = all.filter((mesh) => isLinked(mesh) || (former && !former.has(mesh) && !own.has(mesh)));
		// In place: undo steps refer to these arrays.
		list.length = 0;
		for (const mesh of [...own, ...joining]) {
			list.push(mesh);
		}
	}
}
