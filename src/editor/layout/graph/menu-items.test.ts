/*
 * Picks entries from the context menu by their text and checks what they leave in a real scene.
 * The tests build objects with the selecting editor, set the selection through its select
 * function, and let choose build the menu and run one entry. Results are read back with listOwn,
 * not from the menu. The undo history is shared by the whole module, so a test that calls undo has
 * to start with an empty one.
 */
import { MeshBuilder, type Node, type Scene, TransformNode } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { SoundNode } from "../../../kinds/sound/sound-node.ts";
import { SpriteManagerNode } from "../../../kinds/sprites/sprite-manager-node.ts";
import { SpriteMapNode } from "../../../kinds/sprites/sprite-map-node.ts";
import { listOwn } from "../../../tools/scene/contents.ts";
import { clearUndoRedo, undo } from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";
import type { GraphObject } from "../../graph-object.ts";
import type { Editor } from "../../main.tsx";
import { getAddEntry } from "./add-entry.ts";
import { getMenuGroups } from "./menu-items.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

/** In the menu of an object. */
function choose(editor: EditorWindow, object: GraphObject, item: string): void {
	// getMenuGroups reads the clipboard while it builds the paste items, so one must exist before
	// the call.
	Object.assign(editor.layout.graph, { clipboard: { isEmpty: true } });
	const groups = getMenuGroups(editor as Editor, object);
	// A text that isn't in the menu makes this throw. isDisabled isn't looked at, and a returned
	// promise isn't awaited, so the tests see what run has done synchronously.
	void groups.flat().find(({ text }) => text === item)!.run!({ shiftKey: false } as never);
}

test("a mesh gets its instance, also if the group above it is selected, too", () => {
	const { editor, scene, select } = createSelectingEditor();
	const group = new TransformNode("house", scene);
	const wall = MeshBuilder.CreateBox("wall", {}, scene);
	wall.parent = group;
	select(group, wall);
	choose(editor, wall, "Create Instance");
	expect(listOwn(scene, "meshes").map(({ name }) => name)).toEqual(["wall", "wall (Mesh Instance)"]);
});

test.each([
	["Create Instance", (name: string, scene: Scene) => MeshBuilder.CreateBox(name, {}, scene)],
	["Clone", (name: string, scene: Scene) => new TransformNode(name, scene)],
])("%s means all selected objects, and one undo takes all back", (text, make) => {
	clearUndoRedo();
	const { editor, scene, select } = createSelectingEditor();
	const chairs = ["left", "right"].map((name) => make(name, scene));
	select(...chairs);
	choose(editor, chairs[0]!, text);
	// Counts meshes and transform nodes together, since the first case makes the one and the
	// second the other. The pattern matches the start of a name, so copies with a suffix count as
	// well.
	const count = () =>
		[...listOwn(scene, "meshes"), ...listOwn(scene, "transformNodes")].filter(({ name }) => /^(left|right)/.test(name)).length;
	expect(count()).toBe(4);
	// Two originals and two copies make 4. A single undo must lead back to 2, which fails if each
	// copy had an entry of its own.
	undo();
	expect(count()).toBe(2);
});

test("sounds are offered below meshes and groups, and not below other sounds or sprites", () => {
	const { editor, scene } = createSelectingEditor();
	const parents = [
		MeshBuilder.CreateBox("wall", {}, scene),
		new TransformNode("house", scene),
		new SoundNode("wind", scene),
		new SpriteManagerNode("birds", scene),
		new SpriteMapNode("meadow", scene),
	];
	const isOffered = (parent: Node) =>
		getAddEntry(editor, parent)
			.groups!.flat()
			.some(({ text }) => text === "Sound Node");
	expect(parents.map(isOffered)).toEqual([true, true, false, false, false]);
});
