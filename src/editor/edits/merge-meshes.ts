/*
 * Joins the selected meshes into one new mesh and gives it the ids, parent and shadows that a node
 * of the scene needs. Sources are filtered first, then merged, and only a successful merge is
 * configured. Listeners hear of new nodes at the end in any case.
 */
import { Mesh, type Node } from "korvale";
import { isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { getOwnShadowLists } from "../../tools/light/casters.ts";
import { configureImportedMaterial, configureImportedNodeIds } from "../../tools/node/imported.ts";
import { onNodesAddedObservable } from "../../tools/observables.ts";
import { reasonOf } from "../../tools/reason.ts";
import { onBeforeStepObservable } from "../../tools/undoredo.ts";
import { toast } from "../../ui/toaster.tsx";
import type { EditorWindow } from "../editor-window.ts";
import { tellFollowers } from "./edit.ts";

/**
 * Merges meshes into a new one under the given parent. The sources stay as they are. Instances are left out. Doesn't record an
 * undo step.
 */
export function mergeMeshes(editor: EditorWindow, selected: readonly unknown[], parent: Node | null): void {
	const meshes = listMergeable(selected);
	const left = selected.filter(isInstancedMesh).length;
	onBeforeStepObservable.notify(null);
	try {
		const merged = Mesh.MergeMeshes(meshes, {
			disposeSource: false,
			allow32BitsIndices: true,
			subdivideWithSubMeshes: true,
			multiMultiMaterials: true,
			relativeTo: parent,
			asShown: true,
		});
		if (merged) {
			configureImportedNodeIds(merged);
			if (merged.material) {
				configureImportedMaterial(merged.material);
			}
			// Set without converting the transform, since the vertices were already merged
			// relative to this parent.
			merged.parent = parent;
			takeShadows(merged, meshes);
			tellFollowers(merged);
			// Pasted copies are instances, which isn't visible. Who removes the sources now would have gaps.
			if (left > 0) {
				toast.warning(`${left === 1 ? "One instance was" : `${left} instances were`} left out: only meshes of their own can be merged.`);
			}
		}
	} catch (error) {
		// An error ends up in the editor's console instead of reaching the caller.
		editor.layout.console.error(`The meshes could not be merged: ${reasonOf(error)}`);
	}
	onNodesAddedObservable.notify();
}

/**
 * Meshes without geometry, such as the empty root of a model, have nothing to merge.
 */
export const listMergeable = (selected: readonly unknown[]): Mesh[] => selected.filter(isMesh).filter(({ geometry }) => geometry);

function takeShadows(merged: Mesh, sources: readonly Mesh[]) {
	merged.receiveShadows = sources.some(({ receiveShadows }) => receiveShadows);
	for (const casters of getOwnShadowLists(merged.getScene())) {
		// One source in a list is enough. If only the sun's list holds one of them, the merged
		// mesh joins that list and not the moon's.
		if (sources.some((source) => casters.includes(source))) {
			casters.push(merged);
		}
	}
}
