/*
 * Opens the shared graph window for node particle systems, with their graph, fields and preview.
 */
import { useMemo } from "react";
import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { GraphWindow } from "../graph/window.tsx";
import { getEffectRows, makeEffectGraph } from "./effect-graph.ts";
import { EffectPreview } from "./preview.tsx";

export default function NodeParticleEditorWindow({ filePath, rootUrl = "" }: EditorWindows["nodeParticleSystemSet"]) {
	// Made once, because the graph holds the edits. It doesn't depend on `rootUrl`, which only the
	// window and the preview need.
	const graph = useMemo(makeEffectGraph, []);
	return (
		<GraphWindow
			title="Node Particle System Editor"
			rootUrl={rootUrl || undefined}
			graph={graph}
			getRows={(block) => getEffectRows(graph, block)}
			preview={<EffectPreview graph={graph} rootUrl={rootUrl} />}
			file={{ path: filePath, savedNotice: "Particle System saved", broadcast: "particle-system" }}
		/>
	);
}
