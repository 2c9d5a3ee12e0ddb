import type { AbstractMesh } from "korvale";
import { useEffect } from "react";
import type { EditorWindow } from "../../../editor-window.ts";

/** While a mesh is inspected, a line in the viewport shows which one it is. */
export function MeshOutline({ editor, object: mesh }: { editor: EditorWindow; object: AbstractMesh }) {
	const layer = editor.layout.preview.selectionOutlineLayer;
	useEffect(() => {
		layer?.addSelection(mesh);
		return () => layer?.removeSelection(mesh);
	}, [layer, mesh]);
	return null;
}
