/*
 * Drives the scene tree as a plain object, without mounting it in React. Rows are built when
 * `nodes` is read or when a selection finds no row, so the tests need no drawing. They cover
 * selecting what a search hides, dragging a collapsed row, and the tree's state after a filter is
 * switched off.
 */
import { MeshBuilder, type Node, PointLight, TransformNode, Vector3 } from "korvale";
import type { ComponentProps, ReactElement } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import type { Editor } from "../../main.tsx";
import { EditorGraph } from "./graph.tsx";
import type { GraphSearchBar } from "./search-bar.tsx";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("what a search hides can be added to the selection, as by a click in the viewport", () => {
	const { editor, scene } = createSceneEditor();
	const graph = new EditorGraph({ editor: editor as Editor });
	// React can't redraw a component that was never mounted, and the tests only read the rows.
	graph.forceUpdate = () => {};
	const [oak, elm] = ["oak", "elm"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	Object.assign(graph, { _filters: { search: "oak" } });
	graph.setSelectedNode(oak!, { stays: true });
	// The search leaves `elm` without a row, so the first attempt to select it fails. The graph
	// then keeps the object, rebuilds the rows and tries again, with `oak` still selected.
	graph.addToSelectedNodes(elm!, { stays: true });
	expect(graph.getSelectedNodes().map(({ nodeData }) => nodeData)).toEqual([oak, elm]);
});

test("a closed model stays closed when it is dragged, so that the rows below it stay in their places", async () => {
	const { editor, scene } = createSceneEditor();
	const graph = new EditorGraph({ editor: editor as Editor });
	graph.forceUpdate = () => {};
	// Dragging is handed the editor and not the graph, so the graph has to be reachable through
	// the layout.
	Object.assign(editor.layout, { graph });
	const [car, wheel] = ["car", "wheel"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	wheel!.parent = car!;
	// Needn't be awaited: it marks the rows as stale at once, and the next read of `nodes` builds
	// them.
	void graph.refresh();
	const event = { currentTarget: new EventTarget(), dataTransfer: { setData() {} } };
	graph.startDrag(car!, car!.id, event as never); // what a drag uses of it
	expect(graph.getSelectedNodes().map(({ nodeData, isExpanded }) => [nodeData, isExpanded])).toEqual([[car, false]]);
});

test("when a filter is switched off, the way to what was chosen meanwhile is open", () => {
	const { editor, scene } = createSceneEditor();
	const graph = new EditorGraph({ editor: editor as Editor });
	graph.forceUpdate = () => {};
	vi.stubGlobal("window", { setTimeout() {} }); // it would scroll
	onTestFinished(() => void vi.unstubAllGlobals());
	const lamp = new PointLight("lamp", Vector3.Zero(), scene);
	const street = new TransformNode("street", scene);
	lamp.parent = street;
	const filter = (showOnlyLights: boolean) => {
		// The search bar is the second child that `render` returns; the first is the play bar's
		// place, empty without a game. Changing that order breaks this line.
		const [, bar] = (graph.render() as ReactElement<{ children: ReactElement<ComponentProps<typeof GraphSearchBar>>[] }>).props.children;
		bar!.props.onChange({ showOnlyLights });
		// Lists top-level rows only, which is enough for `street`.
		return graph.nodes.map(({ nodeData, isExpanded }) => [(nodeData as Node).name, isExpanded]);
	};
	filter(true);
	graph.setSelectedNode(lamp, { stays: true });
	// The lamp was selected under the filter, so its parent must be expanded once the filter is
	// off.
	expect(filter(false)).toContainEqual(["street", true]);
	expect(graph.isNodeSelected(lamp)).toBe(true);
});
