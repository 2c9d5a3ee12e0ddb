import { type Mesh, MeshBuilder } from "korvale";
import { expect, test } from "vitest";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { WorkBeforePlay } from "./work-before-play.ts";

test("after a game, inspector and gizmo show what is selected, and nothing that has been removed meanwhile", () => {
	const { editor, scene, select } = createSelectingEditor();
	const { inspector, animations, preview } = editor.layout;
	const [wall, copy] = [MeshBuilder.CreateBox("wall", {}, scene), MeshBuilder.CreateBox("copy", {}, scene)];
	Object.assign(inspector, {
		state: { editedObject: copy },
		setEditedObject: (editedObject: unknown) => Object.assign(inspector.state, { editedObject }),
	});
	Object.assign(animations, { state: { animatable: null } });
	Object.assign(preview.gizmo, {
		attachedObject: copy,
		setAttachedObject: (object: unknown) => Object.assign(preview.gizmo, { attachedObject: object }),
	});
	const show = () => [inspector.state.editedObject, preview.gizmo.attachedObject].map((object) => (object as Mesh | null)?.name);

	select(copy, wall);
	const work = new WorkBeforePlay(editor);
	inspector.setEditedObject(null);
	work.giveBack(editor);
	expect(show()).toEqual(["copy", "copy"]);

	scene.removeMesh(copy);
	select(wall);
	work.giveBack(editor);
	expect(show()).toEqual(["wall", "wall"]);
});
