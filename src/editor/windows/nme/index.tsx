/*
 * Opens the shared graph window for node materials, with their graph, fields and preview.
 */
import { NullEngine, Scene } from "korvale";
import { useMemo } from "react";
import type { EditorWindows } from "../../../tools/editor-windows.ts";
import { GraphWindow } from "../graph/window.tsx";
import { getMaterialRows, makeMaterialGraph } from "./material-graph.ts";
import { MaterialPreview } from "./preview.tsx";

export default function NodeMaterialEditorWindow({ filePath, rootUrl = "" }: EditorWindows["nodeMaterial"]) {
	// Kept across renders, because the graph holds the edits. The fields need the same scene that
	// the blocks were read into, so both are made together, and again for another `rootUrl`.
	const { graph, scene } = useMemo(() => {
		const scene = new Scene(new NullEngine());
		return { scene, graph: makeMaterialGraph(rootUrl, scene) };
	}, [rootUrl]);
	return (
		<GraphWindow
			title="Node Material Editor"
			rootUrl={rootUrl || undefined}
			graph={graph}
			getRows={(block) => getMaterialRows(graph, scene, block)}
			preview={<MaterialPreview graph={graph} rootUrl={rootUrl} />}
			file={{ path: filePath, savedNotice: "Material saved", broadcast: "material" }}
		/>
	);
}
