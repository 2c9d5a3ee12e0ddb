import type { AbstractMesh, Material, Mesh } from "korvale";
import { loadImportedMaterial } from "../../project/load/material-asset.ts";
import { isAbstractMesh, isMesh } from "../../tools/guards/nodes.ts";
import type { EditorWindow } from "../editor-window.ts";
import { tellFailure } from "../tell-failure.ts";
import { runEdit } from "./edit.ts";

/** Gives a material to a mesh and to its levels of detail. Others than plain meshes keep what they have. */
export function applyMaterialToObject(_editor: EditorWindow, object: unknown, material: Material): void {
	const mesh = object as AbstractMesh;
	if (!isMesh(object) || object.isDisposed()) {
		return;
	}
	const wearers = [object, ...object.getLODLevels().map((level) => level.mesh)].filter((wearer): wearer is Mesh => wearer !== null);
	const before = wearers.map((wearer) => wearer.material);
	const wear = (getMaterial: (index: number) => Material | null) => () => {
		for (const [index, wearer] of wearers.entries()) {
			if (!wearer.isDisposed()) {
				wearer.material = getMaterial(index);
			}
		}
	};
	runEdit({
		objects: [mesh],
		redo: wear(() => material),
		undo: wear((index) => before[index]!),
		onLost: () => material.getBoundMeshes().length === 0 && material.dispose(),
	});
}

/** Gives the material of a ".material" file to a mesh. */
export async function applyMaterialAssetToObject(editor: EditorWindow, object: unknown, path: string): Promise<void> {
	if (!isAbstractMesh(object)) {
		return;
	}
	try {
		const material = await loadImportedMaterial(object.getScene(), path);
		if (material) {
			applyMaterialToObject(editor, object, material);
		}
	} catch (error) {
		tellFailure(editor, error);
	}
}
