import { MeshBuilder, TransformNode } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { listOwn } from "../../../tools/scene/contents.ts";
import type { Editor } from "../../main.tsx";
import { getMenuGroups } from "./menu-items.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("a mesh gets its instance, also if the group above it is selected, too", () => {
	const { editor, scene, select } = createSelectingEditor();
	const group = new TransformNode("house", scene);
	const wall = MeshBuilder.CreateBox("wall", {}, scene);
	wall.parent = group;
	select(group, wall);
	Object.assign(editor, { state: {} });
	Object.assign(editor.layout.graph, { clipboard: { isEmpty: true } });
	const groups = getMenuGroups(editor as Editor, wall);
	void groups.flat().find(({ text }) => text === "Create Instance")!.run!({ shiftKey: false } as never);
	expect(listOwn(scene, "meshes").map(({ name }) => name)).toEqual(["wall", "wall (Mesh Instance)"]);
});
