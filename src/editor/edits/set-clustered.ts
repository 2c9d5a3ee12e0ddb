import type { Light } from "korvale";
import type { EditorWindow } from "../editor-window.ts";
import { runEdit } from "./edit.ts";
import { rememberOrder } from "./scene-order.ts";

/** Moves a light into the container of lights that are drawn together, or out of it. */
export function setClustered(editor: EditorWindow, light: Light, isClustered: boolean): void {
	const { graph, preview } = editor.layout;
	const container = preview.clusteredLightContainer;
	if (!container) {
		return;
	}
	const putBack = rememberOrder(editor, [light]);
	runEdit({
		objects: [light],
		redo: () => (isClustered ? container.addLight(light) : container.removeLight(light)),
		undo: putBack,
		// Its row may be in one that is closed.
		action: () => graph.isNodeSelected(light) && graph.setSelectedNode(light),
	});
}
