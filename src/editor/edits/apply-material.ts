import { system } from "desktop-shell/page";
import type { InstancedMesh, Material, MultiMaterial, Scene } from "korvale";
import { loadImportedMaterial } from "../../project/load/material-asset.ts";
import { isInstancedMesh, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { getForm, hasForm, nameForms } from "../../tools/node/models.ts";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { tellFailure } from "../tell-failure.ts";
import { assignMaterial, createAssignment } from "./assign-material.ts";
import { showDropHint } from "./drop-hint.ts";
import { runEdit } from "./edit.ts";

/** Gives a material to a mesh and its levels of detail. Other objects keep what they have. */
export function applyMaterialToObject(_editor: EditorWindow, object: unknown, material: Material): void {
	if (!isMesh(object) || object.isDisposed()) {
		return;
	}
	runEdit(createAssignment(object, object.material, material, (given) => assignMaterial(object, given)));
}

/** Loads the material of a ".material" file and passes it on. If it can't be read, nothing changes and the user is told. */
async function withMaterialAsset(editor: EditorWindow, scene: Scene, path: string, apply: (material: Material) => void): Promise<void> {
	if (!isUndoRedoEnabled()) {
		system.beep(); // in a running game, no mesh would use it
		return;
	}
	try {
		const material = await loadImportedMaterial(scene, path);
		if (material) {
			apply(material);
		}
	} catch (error) {
		tellFailure(editor, error);
	}
}

/** And how to get an object with a look of its own. */
export const describeSource = ({ sourceMesh: { name } }: InstancedMesh): string =>
	`"${name}" and all its copies. For another look, clone "${name}" itself`;

/** Gives the material of a ".material" file to a mesh, or to the only one of a model. For other objects the file isn't even read. */
export async function applyMaterialAssetToObject(editor: EditorWindow, target: unknown, path: string): Promise<void> {
	const object = isNode(target) ? (getForm(target) ?? target) : target;
	if (isNode(object) && nameForms(object) && !hasForm(object)) {
		showDropHint(`"${object.name}" has several parts. Drop materials on one of them: ${nameForms(object)}.`);
	} else if (isMesh(object)) {
		await withMaterialAsset(editor, object.getScene(), path, (material) => applyMaterialToObject(editor, object, material));
	} else if (isInstancedMesh(object)) {
		// Pasted copies are instances and share their source's material, which isn't visible.
		showDropHint(`"${object.name}" is an instance: it shares its material with ${describeSource(object)}.`);
	} else {
		showDropHint("Drop materials on a mesh.");
	}
}

/** Gives the material of a ".material" file to one part of the meshes that use a multi-material. */
export async function applyMaterialAssetToPart(editor: EditorWindow, whole: MultiMaterial, part: number, path: string): Promise<void> {
	await withMaterialAsset(editor, whole.getScene(), path, (material) => {
		const write = (given: Material | null) => {
			whole.subMaterials[part] = given;
		};
		runEdit(createAssignment(whole, whole.subMaterials[part] ?? null, material, write));
	});
}
