import type { AbstractMesh, Material, Scene } from "korvale";
import { isMaterialUsed } from "../../tools/material/in-use.ts";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import { runEdit } from "./edit.ts";

/** Gives a new material to a mesh that has none. */
export function createMaterial(mesh: AbstractMesh, make: (scene: Scene) => Material | undefined): void {
	// While a game runs, nobody would ever wear it.
	const material = isUndoRedoEnabled() ? make(mesh.getScene()) : undefined;
	if (!material) {
		return;
	}
	const wear = (worn: Material | null) => () => {
		if (!mesh.isDisposed()) {
			mesh.material = worn;
		}
	};
	runEdit({
		objects: [mesh],
		redo: wear(material),
		undo: wear(null),
		onLost: () => isMaterialUsed(material) || material.dispose(),
	});
}
