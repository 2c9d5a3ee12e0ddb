import type { AbstractMesh, RenderTargetTexture } from "korvale";
import { listOwn } from "../../tools/scene/contents.ts";
import { registerUndoRedo } from "../../tools/undoredo.ts";

const getShadowMaps = (mesh: AbstractMesh): RenderTargetTexture[] =>
	listOwn(mesh.getScene(), "lights")
		.map((light) => light.getShadowGenerator()?.getShadowMap())
		.filter((map) => map?.renderList != null)
		.map((map) => map!); // asked just now

/** Whether at least one light of the scene lets the mesh throw a shadow. */
export const castsShadows = (mesh: AbstractMesh): boolean => getShadowMaps(mesh).some((map) => map.renderList!.includes(mesh));

/** Lets the mesh throw shadows in the light of all lamps that have shadows, or of none. */
export function setCastsShadows(mesh: AbstractMesh, isCaster: boolean): void {
	const lists = getShadowMaps(mesh).map((map) => map.renderList!);
	// Some lamps may have had it, and others not.
	const places = lists.map((list) => list.indexOf(mesh));
	registerUndoRedo({
		objects: [mesh],
		executeRedo: true,
		redo: () => {
			for (const list of lists) {
				const place = list.indexOf(mesh);
				if (isCaster && place < 0) {
					list.push(mesh);
				} else if (!isCaster && place >= 0) {
					list.splice(place, 1);
				}
			}
		},
		undo: () => {
			for (const [index, list] of lists.entries()) {
				const place = list.indexOf(mesh);
				if (place >= 0 && places[index]! < 0) {
					list.splice(place, 1);
				} else if (place < 0 && places[index]! >= 0) {
					list.splice(places[index]!, 0, mesh);
				}
			}
		},
	});
}
