import { NodeMaterial, type PlainRecord, type Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isSame, merge } from "../../kinds/files/merge/merge.ts";
import { UnreadMaterial } from "../../kinds/mesh/unread-material.ts";
import { findOwn } from "../../tools/scene/contents.ts";
import { describeMaterial, isKnownMaterial, rememberMaterial, type StoredMaterials } from "../material-files.ts";
import { getSceneFiles } from "../scene-files.ts";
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
 * Updates the materials that come from a file, including those of linked scenes, and returns their number. What was edited here and
 * isn't saved yet stays, unless the file has another value there, too.
 */
export function reloadMaterial(editor: EditorWindow, data: PlainRecord): number {
	const { preview, inspector } = editor.layout;
	const { scene } = preview;
	const old = scene && findOwn(scene, "materials", "uniqueId", data.uniqueId);
	if (!scene || !old) {
		return scene ? applyFileLook(scene, data) : 0;
	}
	const before = getSceneFiles(scene).materials.get(old.uniqueId)?.ours;
	const edited = describeMaterial(old);
	const isGraph = old instanceof NodeMaterial && data.customType === "KORVALE.NodeMaterial";
	if (isGraph) {
		replaceGraph(old, data);
	}
	const read = isGraph ? old : replaceMaterial(old, data);
	if (!read) {
		return 0;
	}
	rememberMaterial(read, data);
	const isEdited = before && edited.customType === data.customType && !isSame(before, edited);
	const { value } = isEdited ? merge({ before, theirs: edited, ours: describeMaterial(read) }) : {};
	const material = value ? changeLook(read, value as PlainRecord) : read; // merging records gives a record
	if (inspector.state.editedObject === old) {
		inspector.setEditedObject(material);
	}
	followMaterials(scene, new Set([material]));
	return 1 + listCopies(scene, data.uniqueId).length;
}

/** Shows what others have changed in these files of materials; what was edited here stays. Returns the number of changed files. */
export function followMaterialFiles(editor: EditorWindow, scene: Scene, stored: StoredMaterials): number {
	const known = getSceneFiles(scene).materials;
	const changed = [...known.keys()].flatMap((uniqueId) => stored.get(uniqueId) ?? []).filter((record) => !isKnownMaterial(scene, record));
	for (const record of changed) {
		const own = findOwn(scene, "materials", "uniqueId", record.uniqueId);
		try {
			if (own && record.customType === `KORVALE.${own.getClassName()}`) {
				const before = known.get(record.uniqueId)?.ours;
				const theirs = completeLook(record);
				const { value, conflicts } = merge({ before, theirs, ours: describeMaterial(own) });
				if (conflicts.length === 0) {
					rememberMaterial(changeLook(own, theirs), record);
				}
				if (value !== theirs) {
					changeLook(own, value as PlainRecord); // merging records gives a record
				}
				followMaterials(scene, new Set([own]));
			} else if (!own || isSame(known.get(record.uniqueId)?.ours, describeMaterial(own))) {
				// Only without edits here: the values of another kind of material can't be shown beside them.
				reloadMaterial(editor, record);
			}
		} catch {
			// The graph can't be drawn. That was reported when the link was read, and the other materials stay as they are.
		}
	}
	return changed.length;
}
