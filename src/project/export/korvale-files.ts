/*
 * Writes the open scene, or one node with its descendants, as JSON into a file that the user
 * picks. Both exports end in `write`, which gets the scene ready, creates the record, saves it and
 * reports the outcome in the editor's console and as a toast. Only the dialog and the function
 * that creates the record differ.
 */
import { files } from "desktop-shell/page";
import { type Node, type PlainRecord, SceneSerializer } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { toFileName } from "../../tools/assets/file-name.ts";
import { saveSingleFileDialog } from "../../tools/dialog.ts";
import { reasonOf } from "../../tools/reason.ts";
import { endPreviews, tellSceneIsRead } from "../../tools/scene/animation-preview.ts";
import { toast } from "../../ui/toaster.tsx";
import { completeLinks } from "../reload/scene-links.ts";
import { createNodeRecord, createWholeRecord } from "./node-record.ts";

const filters = [{ name: "Korvale Scene Files", extensions: ["korvale"] }];

async function write(editor: EditorWindow, what: "Scene" | "Node", path: string, create: () => Promise<PlainRecord>): Promise<void> {
	const { console, preview } = editor.layout;
	if (preview.scene) {
		// The links must be complete before `create` runs, since the record is made from what the
		// scene holds at that moment.
		await completeLinks(editor);
		endPreviews(preview.scene);
	}
	try {
		// The record is complete before the file is touched: if `create` fails, an existing file
		// keeps its content.
		await files.write(path, JSON.stringify(await create()));
		const message = `${what} exported successfully to ${path}`;
		console.log(message);
		toast.success(message);
	} catch (error) {
		const message = `Error exporting ${what.toLowerCase()}`;
		console.error(`${message}: ${reasonOf(error)}`);
		toast.error(message);
	} finally {
		// Runs after a failure as well, so that the end of reading is told in either case.
		tellSceneIsRead(editor);
	}
}

/** Asks for a file and writes all that the open scene holds. */
export async function exportScene(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	// Without a scene, no dialog opens; a dialog without a chosen path ends the export silently.
	const path = scene && saveSingleFileDialog({ title: "Export Scene", filters, defaultPath: "scene.korvale" });
	if (path) {
		SceneSerializer.ClearCache();
		await write(editor, "Scene", path, () => createWholeRecord(scene));
	}
}

/** Asks for a file and writes a node with all below it. */
export async function exportNode(editor: EditorWindow, node: Node): Promise<void> {
	const path = saveSingleFileDialog({ title: "Export Node", filters, defaultPath: `${toFileName(node.name)}.korvale` });
	if (path) {
		await exportNodeToPath(editor, node, path);
	}
}

/** Never rejects: the user is told. */
export function exportNodeToPath(editor: EditorWindow, node: Node, path: string): Promise<void> {
	return write(editor, "Node", path, () => createNodeRecord(node));
}
