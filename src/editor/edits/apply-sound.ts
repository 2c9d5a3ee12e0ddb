import { paths } from "desktop-shell/page";
import { SoundNode } from "../../kinds/sound/sound-node.ts";
import { isAbstractMesh, isTransformNode } from "../../tools/guards/nodes.ts";
import { isScene } from "../../tools/guards/scene.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { tellFailure } from "../tell-failure.ts";
import { createObjects } from "./create-objects.ts";
import { showDropHint } from "./drop-hint.ts";
import { expectArrival } from "./late-arrival.ts";

/** Places a sound of the project below an object; at the top level for the scene itself, or without a parent. */
export async function applySoundAsset(editor: EditorWindow, parent: unknown, path: string): Promise<void> {
	const scene = editor.layout.preview.scene;
	const isAtTop = isScene(parent) || parent === null || parent === undefined;
	if (!scene) {
		return;
	}
	if (!(isAtTop || isAbstractMesh(parent) || isTransformNode(parent))) {
		showDropHint("Drop sounds on a mesh, a transform node or an empty area.");
		return;
	}
	const node = new SoundNode(
		path.replace(getProjectAssetsRootUrl() ?? "", () => ""),
		scene,
	);
	node.parent = isAtTop ? null : parent;
	const arrival = expectArrival(editor);
	try {
		await node.setSoundAbsolutePath(path);
	} catch (error) {
		node.dispose();
		tellFailure(editor, error, `"${paths.basename(path)}" can't be played: `);
		return;
	}
	// Its parent or scene may have been disposed while it loaded, or a game may have started.
	if (node.isDisposed() || !isUndoRedoEnabled()) {
		node.dispose();
		return;
	}
	createObjects(editor, () => [node], arrival);
}
