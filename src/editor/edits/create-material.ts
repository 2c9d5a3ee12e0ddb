import type { AbstractMesh, Material, Scene } from "korvale";
import { TriPlanarMaterial } from "korvale-materials";
import { getWorldScale } from "../../tools/node/parent-space.ts";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import { assignMaterial, createAssignment } from "./assign-material.ts";
import { runEdit } from "./edit.ts";

/** Gives a new material to a mesh that has none. */
export function createMaterial(mesh: AbstractMesh, make: (scene: Scene) => Material | undefined): void {
	// While a game runs, no mesh would ever use it.
	const material = isUndoRedoEnabled() ? make(mesh.getScene()) : undefined;
	if (material) {
		if (material instanceof TriPlanarMaterial) {
			// Its tiles are measured in units of the mesh, which are metres in most models.
			material.tileSize /= getWorldScale(mesh);
		}
		runEdit(createAssignment(mesh, null, material, (given) => assignMaterial(mesh, given)));
	}
}
