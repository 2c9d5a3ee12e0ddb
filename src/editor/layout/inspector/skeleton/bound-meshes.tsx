/*
 * Lists the meshes that are bound to the inspected skeleton, each as a button that selects it in
 * the graph. The list is worked out again at each render and keeps no state, so it doesn't follow
 * changes in the scene by itself.
 */
import type { Skeleton } from "korvale";
import { ArrowRight } from "lucide-react";
import { listShown } from "../../../../tools/scene/contents.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { Searched } from "../../../fields/search.ts";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";

/** The meshes that use the skeleton. A click selects one in the tree, while the inspector still shows the skeleton. */
export function BoundMeshes({ editor, object: skeleton }: { editor: EditorWindow; object: Skeleton }) {
	// Compares the skeleton itself and not its name or id, so a mesh with another skeleton of the
	// same name is left out.
	const meshes = listShown(skeleton.getScene(), "meshes").filter((mesh) => mesh.skeleton === skeleton);
	return (
		<EditorInspectorSectionField title="Binded Meshes">
			{meshes.map((mesh) => (
				<Searched key={mesh.uniqueId} label={mesh.name}>
					<button
						type="button"
						className="flex w-full items-center gap-2 rounded-md px-1 py-0.5 text-left hover:bg-accent"
						onClick={() => editor.layout.graph.setSelectedNode(mesh)}
					>
						<span className="flex min-w-0 flex-1 flex-col">
							<span className="truncate">{mesh.name}</span>
							<span className="truncate text-sm text-muted-foreground">{mesh.id}</span>
						</span>
						<ArrowRight className="size-4 shrink-0" />
					</button>
				</Searched>
			))}
		</EditorInspectorSectionField>
	);
}
