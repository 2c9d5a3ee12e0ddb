/*
 * Adds free and arc-rotate cameras to the scene of the editor's preview. Both functions only
 * construct the camera: a shared last step gives it view, ids and parent.
 */
import { ArcRotateCamera, FreeCamera, type Node, type TargetCamera, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

export function addFreeCamera(editor: EditorWindow, parent?: Node): FreeCamera {
	return configureAddedCamera(editor, new FreeCamera("New Free Camera", Vector3.Zero(), editor.layout.preview.scene!, false), parent);
}

export function addArcRotateCamera(editor: EditorWindow, parent?: Node): ArcRotateCamera {
	const scene = editor.layout.preview.scene!;
	return configureAddedCamera(editor, new ArcRotateCamera("New Arc-Rotate Camera", 0, 0, 10, Vector3.Zero(), scene, false), parent);
}

/** A new camera sees what the user sees. */
function configureAddedCamera<T extends TargetCamera>(editor: EditorWindow, camera: T, parent?: Node): T {
	const editorCamera = editor.layout.preview.camera;
	if (editorCamera) {
		// Clones, so that the new camera and the editor's own never share a vector. Without an
		// editor camera, the values from the constructor stay.
		camera.position = editorCamera.position.clone();
		camera.target = editorCamera.target.clone();
	}
	giveNewIds(camera).parent = parent ?? null;
	return camera;
}
