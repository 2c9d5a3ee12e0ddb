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
