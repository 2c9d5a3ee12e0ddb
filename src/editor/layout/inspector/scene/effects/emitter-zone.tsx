import type { VolumetricLightScatteringPostProcess } from "korvale";
import { Box } from "lucide-react";
import { isMesh } from "../../../../../tools/guards/nodes.ts";
import { findShown, listShown } from "../../../../../tools/scene/contents.ts";
import { useRedraw } from "../../../../../ui/use-redraw.ts";
import { graphNodeDragType, useDropZone } from "../../../../dragged.ts";
import type { EditorWindow } from "../../../../editor-window.ts";
import { Searched } from "../../../../fields/search.ts";
import { recordEdit, writeValue } from "../../../../fields/value.ts";

/** Accepts a mesh from the scene tree as the origin of the rays. Other rows and files are ignored. */
export function EmitterZone({ editor, object }: { editor: EditorWindow; object: VolumetricLightScatteringPostProcess }) {
	const redraw = useRedraw();
	const zone = useDropZone(graphNodeDragType, (id) => {
		const { scene } = editor.layout.preview;
		const dropped = scene && findShown(scene, "meshes", "id", id);
		// A running game has its own meshes.
		if (object.getScene() !== scene || !isMesh(dropped) || dropped === object.mesh) {
			return;
		}
		const edited = { object, property: "mesh" };
		const former = object.mesh;
		writeValue(edited, dropped);
		recordEdit(edited, former, dropped);
		redraw();
	});
	// A removed mesh may come back after an undo. Until then there are no rays.
	const mesh = object.mesh && listShown(object.getScene(), "meshes").includes(object.mesh) ? object.mesh : null;
	return (
		<Searched label="Mesh">
			<output
				aria-label="Mesh"
				className={`flex min-h-16 flex-col items-center justify-center gap-1 field p-2 text-center transition-transform ${
					zone.isOver ? "scale-105 border-ring bg-selection" : ""
				}`}
				{...zone.handlers}
			>
				{mesh && (
					<span className="flex items-center gap-2">
						<Box className="size-4" />
						{mesh.name}
					</span>
				)}
				<span className={mesh ? "text-muted-foreground text-xs" : ""}>Drag'n'drop a mesh here</span>
			</output>
		</Searched>
	);
}
