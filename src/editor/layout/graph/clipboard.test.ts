/*
 * Exercises the clipboard against a scene built by a test editor, with real removal, paste and
 * undo. The first test walks several kinds of nodes through take, remove and paste and restores
 * the scene after each. The second moves a cut child out of a scaled parent and checks its
 * transform.
 */
import { FreeCamera, MeshBuilder, type Node, PointLight, TransformNode, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { listShownNodes } from "../../../tools/scene/contents.ts";
import { clearUndoRedo, undo } from "../../../tools/undoredo.ts";
import { toast } from "../../../ui/toaster.tsx";
import { removeNodes } from "../../edits/remove.ts";
import { NodeClipboard } from "./clipboard.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

let window: SelectingEditor;

// The undo history outlives a single test, and the undo calls below count on it holding only their
// own steps.
beforeEach(() => {
	clearUndoRedo();
	window = createSelectingEditor();
});

test("lights, cameras and groups can be pasted after their removal, where they were; meshes and what was cut can't", () => {
	const { scene, editor } = window;
	const warn = vi.spyOn(toast, "warning").mockReturnValue("");
	const post = new TransformNode("post", scene);
	const group = new TransformNode("group", scene);
	const [lamp, eye, crate] = [
		new PointLight("lamp", new Vector3(0, 300, 0), scene),
		new FreeCamera("eye", Vector3.Zero(), scene),
		MeshBuilder.CreateBox("crate", {}, scene),
	];
	lamp.parent = group.parent = post;
	new PointLight("bulb", Vector3.Zero(), scene).parent = group;
	const clipboard = new NodeClipboard(editor);
	// Returns how many nodes the paste added and whether one of them is below `post`. The node
	// must be selected, as `removeNodes` is given only the editor.
	const removeAndPaste = (node: Node, take: "copy" | "cut") => {
		clipboard[take]([node]);
		window.select(node);
		removeNodes(editor);
		const before = listShownNodes(scene).length;
		clipboard.paste(null, false);
		const added = listShownNodes(scene).slice(before).length;
		const isBelowPost = post.getChildren().some(({ name }) => name.startsWith(node.name));
		// A paste that added nothing left no step to undo. The second call takes back the removal,
		// so the next case finds the scene complete.
		added > 0 && undo();
		undo();
		return [added, isBelowPost];
	};
	expect(removeAndPaste(lamp, "copy")).toEqual([1, true]);
	// Two nodes are added, because `bulb` comes along with its group.
	expect(removeAndPaste(group, "copy")).toEqual([2, true]);
	expect(removeAndPaste(eye, "copy")).toEqual([1, false]);
	expect(warn).not.toHaveBeenCalled();
	expect(removeAndPaste(crate, "copy")).toEqual([0, false]);
	expect(removeAndPaste(lamp, "cut")).toEqual([0, false]);
	// One warning each for the removed mesh and the cut lamp.
	expect(warn).toHaveBeenCalledTimes(2);
});

test("what is cut from a model and pasted without a target stays where and as large as it is seen", () => {
	const { scene, editor } = window;
	const model = new TransformNode("model", scene);
	model.position.x = 5;
	model.scaling.set(100, 100, 100);
	const wheel = MeshBuilder.CreateBox("wheel", {}, scene);
	wheel.parent = model;
	wheel.position.y = 1;
	const clipboard = new NodeClipboard(editor);
	clipboard.cut([wheel]);
	clipboard.paste(null, false);
	// The wheel was seen at 5 + 100 × 0 = 5 and 0 + 100 × 1 = 100, with a scaling of 100 × 1.
	expect([wheel.parent, wheel.position.asArray(), wheel.scaling.asArray()]).toEqual([null, [5, 100, 0], [100, 100, 100]]);
});
