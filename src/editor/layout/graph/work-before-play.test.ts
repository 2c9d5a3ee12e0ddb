/*
 * Plays the end of a game twice with one WorkBeforePlay, created while inspector and gizmo held
 * the mesh copy. The first time, copy is still in the scene and comes back; the second time it has
 * been removed, and the selected wall must show instead. The panels are small stubs, while
 * followEdits connects the reaction to the notification that giveBack sends.
 */
import { type Mesh, MeshBuilder } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { followEdits } from "../../edits/followers.ts";
import { WorkBeforePlay } from "./work-before-play.ts";

// Vitest hoists this above the imports, so they already get the replacement.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("after a game, inspector and gizmo show what they showed, and nothing that has been removed meanwhile", async () => {
	const { editor, scene, select } = createSelectingEditor();
	const { inspector, graph, preview } = editor.layout;
	const [wall, copy] = [MeshBuilder.CreateBox("wall", {}, scene), MeshBuilder.CreateBox("copy", {}, scene)];
	const inspected = { editedObject: copy as unknown };
	Object.assign(inspector, {
		state: inspected,
		// As panels do, it shows it a little later.
		setEditedObject: (object: unknown) => queueMicrotask(() => Object.assign(inspected, { editedObject: object })),
	});
	Object.assign(graph, { refresh() {} });
	Object.assign(editor.layout, { animations: { state: { animatable: null }, setEditedObject() {}, refresh() {} } });
	Object.assign(preview.gizmo, {
		attachedObject: copy,
		setAttachedObject: (object: unknown) => Object.assign(preview.gizmo, { attachedObject: object }),
	});
	followEdits(editor);
	const work = new WorkBeforePlay(editor);
	const stop = async () => {
		const ofGame = MeshBuilder.CreateBox("of the game", {}, scene);
		// Leaves the inspector with an object of the game that is disposed next, which giveBack
		// must replace.
		inspected.editedObject = ofGame;
		ofGame.dispose();
		work.giveBack(editor);
		await new Promise(requestAnimationFrame);
		await null; // the panels follow
		return [inspected.editedObject, preview.gizmo.attachedObject].map((object) => (object as Mesh | null)?.name);
	};

	select(wall, copy);
	expect(await stop()).toEqual(["copy", "copy"]);
	scene.removeMesh(copy);
	select(wall);
	expect(await stop()).toEqual(["wall", "wall"]);
});
