/*
 * Turns an effect file into a mesh below the one it was dropped on. The loader either returns a
 * fully built mesh or throws; the drop handler around it checks the target first, loads, and then
 * checks again before the mesh is handed to `createObjects`. Failures of loading are told to the
 * user instead of being thrown on.
 */
import { paths } from "desktop-shell/page";
import type { AbstractMesh, Scene } from "korvale";
import { NodeParticleSystemSetMesh } from "../../kinds/particles/node-particle-system-set-mesh.ts";
import { readNumberedFile } from "../../project/numbered-files.ts";
import { isAbstractMesh } from "../../tools/guards/nodes.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { keepSize } from "../../tools/node/parent-space.ts";
import { isUndoRedoEnabled } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { tellFailure } from "../tell-failure.ts";
import { createObjects } from "./create-objects.ts";
import { showDropHint } from "./drop-hint.ts";
import { expectArrival } from "./late-arrival.ts";

/** Places the effect of a ".npss" file below a mesh. Fails, without leaving anything behind, if the file holds no effect. */
export async function loadImportedParticleSystemFile(scene: Scene, target: AbstractMesh, path: string): Promise<NodeParticleSystemSetMesh> {
	// Read before the mesh exists, so a failure here leaves nothing to dispose of.
	const record = await readNumberedFile(path);
	const mesh = giveNewIds(new NodeParticleSystemSetMesh(paths.basename(path, paths.extname(path)), scene, target));
	keepSize(mesh);
	try {
		await mesh.buildNodeParticleSystemSet(record);
		return mesh;
	} catch (error) {
		mesh.dispose();
		throw error;
	}
}

/** Only meshes have effects. */
export async function applyParticleSetAsset(editor: EditorWindow, object: unknown, path: string): Promise<void> {
	const { scene } = editor.layout.preview;
	if (!scene) {
		return;
	}
	if (!isAbstractMesh(object)) {
		showDropHint("Drop an effect on a mesh to play it there.");
		return;
	}
	const arrival = expectArrival(editor);
	try {
		const mesh = await loadImportedParticleSystemFile(scene, object, path);
		// While the file was loading, the scene may have been replaced, the target deleted or a
		// game started. The new mesh is then disposed of and never reaches `createObjects`.
		if (editor.layout.preview.scene !== scene || object.isDisposed() || !isUndoRedoEnabled()) {
			mesh.dispose();
			return;
		}
		createObjects(editor, () => [mesh], arrival);
	} catch (error) {
		tellFailure(editor, error, `"${paths.basename(path)}" contains no particle effect: `);
	}
}
