import { MeshBuilder } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import type { Editor } from "../../main.tsx";
import { EditorGraph } from "./graph.tsx";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("what a search hides can be added to the selection, as by a click in the viewport", () => {
	const { editor, scene } = createSceneEditor();
	const graph = new EditorGraph({ editor: editor as Editor });
	graph.forceUpdate = () => {};
	const [oak, elm] = ["oak", "elm"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	Object.assign(graph, { _filters: { search: "oak" } });
	graph.setSelectedNode(oak!, { stays: true });
	graph.addToSelectedNodes(elm!, { stays: true });
	expect(graph.getSelectedNodes().map(({ nodeData }) => nodeData)).toEqual([oak, elm]);
});

test("a closed model stays closed when it is dragged, so that the rows below it stay in their places", async () => {
	const { editor, scene } = createSceneEditor();
	const graph = new EditorGraph({ editor: editor as Editor });
	graph.forceUpdate = () => {};
	Object.assign(editor.layout, { graph });
	const [car, wheel] = ["car", "wheel"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	wheel!.parent = car!;
	void graph.refresh();
	const event = { currentTarget: new EventTarget(), dataTransfer: { setData() {} } };
	graph.startDrag(car!, car!.id, event as never); // what a drag uses of it
	expect(graph.getSelectedNodes().map(({ nodeData, isExpanded }) => [nodeData, isExpanded])).toEqual([[car, false]]);
});
