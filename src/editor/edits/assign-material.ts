import type { AbstractMesh, Material } from "korvale";
import { isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { disposeUnusedMaterials } from "../../tools/material/in-use.ts";
import type { Edit } from "./edit.ts";

/** The edit that gives something another material, by `write`. */
export function createAssignment(
	object: object,
	before: Material | null,
	after: Material,
	write: (material: Material | null) => void,
): Edit {
	// When a material's file changes, its successor takes its place in here, too.
	const kept = { before, after };
	return {
		objects: [object],
		kept,
		redo: () => write(kept.after),
		undo: () => write(kept.before),
		onLost: () => disposeUnusedMaterials([kept.after]),
		onFinal: () => kept.before && disposeUnusedMaterials([kept.before]),
	};
}

/** For undo steps: a mesh that is gone is skipped. Levels of detail get the same material, as they do when the scene is opened. */
export function assignMaterial(target: AbstractMesh, material: Material | null): void {
	// An instance uses the material of its source.
	const mesh = isInstancedMesh(target) ? target.sourceMesh : target;
	if (mesh.isDisposed()) {
		return;
	}
	mesh.material = material;
	for (const { mesh: level } of isMesh(mesh) ? mesh.getLODLevels() : []) {
		if (level) {
			level.material = material;
		}
	}
}
