/*
 * Hands `GraphButton` the description of a node material's file, keyed by the material's unique
 * id, and shows an error toast when that file is missing.
 */
import type { Material, NodeMaterial } from "korvale";
import { useEffect } from "react";
import { listen } from "../../../../tools/listen.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import { useRowsRedraw } from "../../../fields/rows.tsx";
import { GraphButton } from "../graph-button.tsx";

/** Redraws the inputs after the graph was rebuilt. */
export function NodeMaterialButton({ object }: { editor: EditorWindow; object: Material }) {
	const material = object as NodeMaterial; // only its table shows this
	const redraw = useRowsRedraw();
	// When another material is shown, the effect runs again and listens to that one.
	useEffect(() => listen(material.onBuildObservable, redraw), [material, redraw]);
	return (
		<GraphButton
			file={{ kind: "material", window: "nodeMaterial", customType: "KORVALE.NodeMaterial", number: material.uniqueId }}
			onMissing={() => toast.error("This material has no file yet. Export it first.")}
		/>
	);
}
