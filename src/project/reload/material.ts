import { NodeMaterial, type PlainRecord, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { UnreadMaterial } from "../../kinds/mesh/unread-material.ts";
import { findOwn } from "../../tools/scene/contents.ts";
import { isKnownMaterial, isUntouched, rememberMaterial } from "../material-files.ts";
import { nameByPresentPaths } from "../moves/asset-moves.ts";
import type { MovedPath } from "../moves/rewrite/replace-paths.ts";
import { applyFileLook, followMaterials, listCopies } from "./material-copies.ts";
import { changeLook, completeLook, replaceGraph, replaceMaterial } from "./replace-material.ts";

/** Updates a material after its graph was saved in the window for material graphs, even if the graph couldn't be drawn before. */
export function followNodeMaterial(editor: EditorWindow, data: PlainRecord): void {
	const { scene } = editor.layout.preview;
	const own = scene && findOwn(scene, "materials", "uniqueId", data.uniqueId);
	const materials = scene ? [own, ...listCopies(scene, data.uniqueId)] : [];
	if (materials.some((material) => material instanceof NodeMaterial || material instanceof UnreadMaterial)) {
		reloadMaterial(editor, data);
	}
}

/**
 * Updates the materials that come from a file, including those of linked scenes, and returns their number. `stored` is the record
 * in the file, if that still contains old paths of moved assets.
 */
export function reloadMaterial(editor: EditorWindow, data: PlainRecord, stored = data): number {
	const { preview, inspector } = editor.layout;
	const { scene } = preview;
	const old = scene && findOwn(scene, "materials", "uniqueId", data.uniqueId);
	if (!scene || !old) {
		return scene ? applyFileLook(scene, data) : 0;
	}
	const isGraph = old instanceof NodeMaterial && data.customType === "KORVALE.NodeMaterial";
	if (isGraph) {
		replaceGraph(old, data);
	}
	const material = isGraph ? old : replaceMaterial(old, data);
	if (!material) {
		return 0;
	}
	rememberMaterial(material, stored);
	if (inspector.state.editedObject === old) {
		inspector.setEditedObject(material);
	}
	void followMaterials(scene, new Set([material]));
	return 1 + listCopies(scene, data.uniqueId).length;
}

/** Updates all materials that come from these changed files, except for the scene's own ones that were edited here. */
export function followMaterialFiles(editor: EditorWindow, scene: Scene, changed: readonly PlainRecord[], moves: MovedPath[]): void {
	for (const stored of changed) {
		const own = findOwn(scene, "materials", "uniqueId", stored.uniqueId);
		if (own && (!isUntouched(own) || isKnownMaterial(scene, stored))) {
			continue;
		}
		const record = nameByPresentPaths(stored, moves);
		try {
			if (own && record.customType === `KORVALE.${own.getClassName()}`) {
				changeLook(own, completeLook(record));
				rememberMaterial(own, stored);
				void followMaterials(scene, new Set([own]));
			} else {
				reloadMaterial(editor, record, stored);
			}
		} catch {
			// The graph can't be drawn. That was reported when the link was read, and the other materials stay as they are.
		}
	}
}
