import type { AbstractMesh } from "korvale";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { registerUndoRedo } from "../../tools/undoredo.ts";

/** Whether the mesh can cast shadows at all. Lights of linked scenes only affect meshes of their own scene. */
export const hasShadows = (mesh: AbstractMesh): boolean => getOwnShadowLists(mesh.getScene()).length > 0;

/** Whether at least one light of the scene lets the mesh throw a shadow. */
export const castsShadows = (mesh: AbstractMesh): boolean => getOwnShadowLists(mesh.getScene()).some((list) => list.includes(mesh));

/** Lets the mesh cast shadows from all lights that have them, or from none. */
export function setCastsShadows(mesh: AbstractMesh, isCaster: boolean): void {
	const lists = getOwnShadowLists(mesh.getScene());
	// Before, some lights may have had the mesh in their lists, and others not.
	const before = lists.map((list) => list.indexOf(mesh));
	registerUndoRedo({
		objects: [mesh],
		executeRedo: true,
		redo: () => {
			for (const list of lists) {
				const index = list.indexOf(mesh);
				if (isCaster && index < 0) {
					list.push(mesh);
				} else if (!isCaster && index >= 0) {
					list.splice(index, 1);
				}
			}
		},
		undo: () => {
			for (const [position, list] of lists.entries()) {
				const index = list.indexOf(mesh);
				if (index >= 0 && before[position]! < 0) {
					list.splice(index, 1);
				} else if (index < 0 && before[position]! >= 0) {
					list.splice(before[position]!, 0, mesh);
				}
			}
		},
	});
}
