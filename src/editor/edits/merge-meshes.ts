import { Mesh, type Node } from "korvale";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { configureImportedMaterial, configureImportedNodeIds } from "../../tools/node/imported.ts";
import { onNodesAddedObservable } from "../../tools/observables.ts";
import { reasonOf } from "../../tools/reason.ts";
import { onBeforeStepObservable } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import { tellFollowers } from "./edit.ts";

/** Merges meshes into a new one under the given parent. The sources stay as they are. Doesn't record an undo step. */
export function mergeMeshes(editor: EditorWindow, meshes: Mesh[], parent: Node | null): void {
	onBeforeStepObservable.notify(null);
	try {
		const merged = Mesh.MergeMeshes(meshes, {
			disposeSource: false,
			allow32BitsIndices: true,
			subdivideWithSubMeshes: true,
			multiMultiMaterials: true,
			relativeTo: parent,
		});
		if (merged) {
			configureImportedNodeIds(merged);
			if (merged.material) {
				configureImportedMaterial(merged.material);
			}
			merged.parent = parent;
			takeShadows(merged, meshes);
			tellFollowers(merged);
		}
	} catch (error) {
		editor.layout.console.error(`The meshes could not be merged: ${reasonOf(error)}`);
	}
	onNodesAddedObservable.notify();
}

function takeShadows(merged: Mesh, sources: readonly Mesh[]) {
	merged.receiveShadows = sources.some(({ receiveShadows }) => receiveShadows);
	for (const casters of getOwnShadowLists(merged.getScene())) {
		if (sources.some((source) => casters.includes(source))) {
			casters.push(merged);
		}
	}
}
