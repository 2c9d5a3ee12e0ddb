/*
 * Shows a material's graph in a bare page and counts the shaders that are linked while a value in
 * it is dragged. showGraph must run before dragValue: it fills the module's graph, which dragValue
 * then changes and notifies. The counter sits in a wrapped linkProgram on the WebGL2 prototype, so
 * it also sees programs linked by the engine.
 */
import "../../src/ui/theme.css";
import type { NodeMaterialBlock } from "korvale";
import { createRoot } from "react-dom/client";
import type { Graph } from "../../src/editor/windows/graph/graph.ts";
import { GraphView } from "../../src/editor/windows/graph/view.tsx";
import { makeMaterialGraph } from "../../src/editor/windows/nme/material-graph.ts";
import { MaterialPreview } from "../../src/editor/windows/nme/preview.tsx";

let graph: Graph<NodeMaterialBlock>;
/** Shaders that were built so far. */
let programs = 0;

const { linkProgram } = WebGL2RenderingContext.prototype;
WebGL2RenderingContext.prototype.linkProgram = function (program) {
	programs++;
	linkProgram.call(this, program);
};

/**
 * Waits for that many animation frames, one after the other; 0 returns at once.
 */
const frames = async (count: number) => {
	for (let frame = 0; frame < count; frame++) {
		await new Promise(requestAnimationFrame);
	}
};

/** `text`: of a material's file. */
async function show(text: string, withPreview: boolean): Promise<void> {
	graph = makeMaterialGraph("");
	graph.show(JSON.parse(text));
	const root = document.getElementById("root")!;
	root.replaceChildren();
	createRoot(root.appendChild(Object.assign(document.createElement("div"), { style: "height: 100%" }))).render(
		withPreview ? <MaterialPreview graph={graph} rootUrl="" /> : <GraphView graph={graph} />,
	);
	await frames(60);
}

/** Lets frames pass while a value is dragged, or not. Gives how many shaders were built meanwhile. */
async function drag(count: number, isDragging: boolean): Promise<number> {
	// The counter runs on across calls, so the result is a difference: 12 before and 15 after give
	// 3.
	const before = programs;
	const block = graph.blocks.find(({ hasValue }) => hasValue)!; // each graph has one
	for (let frame = 0; frame < count; frame++) {
		if (isDragging) {
			block.value = frame / count;
			graph.onValueChanged.notify();
		}
		// Frames pass without dragging too, so that both kinds of run last equally long and can be
		// compared.
		await frames(1);
	}
	return programs - before;
}

Object.assign(window, { showGraph: show, dragValue: drag });
