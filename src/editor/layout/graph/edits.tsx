/*
 * Carries out merging, instancing, cloning and the two toggles for locking and serializing.
 * Instances and clones are made inside a callback given to `registerCreation`, whereas merging
 * adds its mesh directly and notifies the observers itself. The toggles write to the selected
 * nodes and then refresh the tree, since changing these flags doesn't do that by itself. Cloning
 * with options first settles what is shared and then takes the same path as a plain clone.
 */
import { Mesh, type Node } from "korvale";
import { cloneNode } from "../../../kinds/clone.ts";
import type { CloneNodeOptions } from "../../../kinds/kind.ts";
import { isCamera, isMesh, isNode } from "../../../tools/guards/nodes.ts";
import { createMeshInstance } from "../../../tools/mesh/instance.ts";
import { configureImportedMaterial, configureImportedNodeIds } from "../../../tools/node/imported.ts";
import {
	isNodeLocked,
	isNodeSerializable,
	isNodeVisibleInGraph,
	setNodeLocked,
	setNodeSerializable,
} from "../../../tools/node/metadata.ts";
import { onNodesAddedObservable } from "../../../tools/observables.ts";
import { showConfirm } from "../../../ui/dialog.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import { EditorInspectorSwitchField } from "../../fields/switch.tsx";
import { registerCreation } from "./register-creation.ts";
import { isPresent } from "./scene-places.ts";
import type { GraphObject } from "./tree-node.ts";

// What the context menu does to the scene by itself.

/** Merges meshes into a new one under the given parent. The sources stay as they are. */
export function mergeMeshes(editor: EditorWindow, meshes: Mesh[], parent: Node | null): void {
	try {
		// The merge gets the same parent that is assigned to the result below. The two have to
		// match, or the merged mesh would not lie where its sources are.
		const merged = Mesh.MergeMeshes(meshes, {
			disposeSource: false,
			allow32BitsIndices: true,
			subdivideWithSubMeshes: true,
			multiMultiMaterials: true,
			relativeTo: parent,
		});
		// Without a result there is nothing to configure, and the scene stays as it was.
		if (merged) {
			configureImportedNodeIds(merged);
			if (merged.material) {
				configureImportedMaterial(merged.material);
			}
			merged.parent = parent;
		}
	} catch (error) {
		editor.layout.console.error(`The meshes could not be merged: ${error instanceof Error ? error.message : error}`);
	}
	// Also reached after a failed merge, where it merely causes another refresh of the tree.
	onNodesAddedObservable.notify();
}

export function createInstance(editor: EditorWindow, mesh: Mesh): void {
	registerCreation(editor, () => [createMeshInstance(editor, mesh)]);
}

export function cloneObject(editor: EditorWindow, object: GraphObject, options: CloneNodeOptions): void {
	// When nothing could be cloned, the callback hands over an empty list instead of a missing
	// node.
	registerCreation(editor, () => {
		const clone = cloneNode(editor, object, options);
		return clone ? [clone] : [];
	});
}

/** Asks first what the clones of meshes share with their sources. */
export async function cloneWithOptions(editor: EditorWindow, object: GraphObject): Promise<void> {
	// The dialog's switches write straight into this object, so what is passed to `cloneObject`
	// afterwards holds the user's choices. Without a dialog these defaults apply.
	const options: CloneNodeOptions = { shareGeometry: true, shareSkeleton: true, cloneMaterial: true, cloneThinInstances: true };
	const cloned = isNode(object) ? [object, ...object.getDescendants()].filter((node) => isNodeVisibleInGraph(node)) : [];
	// Meshes with a `_masterMesh` don't count. A light with no mesh below it, for example, is
	// cloned without a question.
	const hasMeshes = cloned.some((node) => isMesh(node) && !node._masterMesh);
	const isWanted =
		!hasMeshes ||
		(await showConfirm("Clone options", <CloneOptions options={options} />, {
			confirmText: "Clone",
			isHarmless: true,
		}));
	// While the question stood there, the object may have gone.
	if (isWanted && (!isNode(object) || isPresent(editor, object))) {
		cloneObject(editor, object, options);
	}
}

/**
 * Each property must be a key of `CloneNodeOptions`, because the switch field reads and writes it
 * by that name.
 */
const cloneSwitches: [label: string, property: keyof CloneNodeOptions][] = [
	["Share Geometry", "shareGeometry"],
	["Share Skeleton", "shareSkeleton"],
	["Clone Material", "cloneMaterial"],
	["Clone Thin Instances", "cloneThinInstances"],
];

function CloneOptions({ options }: { options: CloneNodeOptions }) {
	return (
		<div className="flex flex-col gap-2">
			<div className="font-medium">Options for meshes</div>
			{cloneSwitches.map(([label, property]) => (
				<EditorInspectorSwitchField key={property} noUndoRedo label={label} object={options} property={property} />
			))}
		</div>
	);
}

/**
 * Selected rows can also stand for objects that aren't nodes, and these are left out.
 */
function getSelectedSceneNodes(editor: EditorWindow): Node[] {
	return editor.layout.graph
		.getSelectedNodes()
		.map((row) => row.nodeData)
		.filter(isNode);
}

/** The right-clicked object decides the new state, all selected nodes take it. */
export function toggleLocked(editor: EditorWindow, object: GraphObject): void {
	const { graph, preview, inspector } = editor.layout;
	// Decided once, before the loop, so that a mixed selection ends up uniform: if the clicked
	// node is locked and another isn't, both become unlocked.
	const locked = !isNodeLocked(object);
	for (const node of getSelectedSceneNodes(editor)) {
		setNodeLocked(node, locked);
		// Only the active camera has its control switched here; attaching it to another one would
		// make that camera respond to input as well.
		if (isCamera(node) && node === preview.scene?.activeCamera) {
			locked ? node.detachControl() : node.attachControl(true);
		}
	}
	// Locked objects have no gizmo and can't be edited.
	preview.gizmo.setAttachedObject(preview.gizmo.attachedNode ?? object);
	preview.icons?.forceUpdate();
	void graph.refresh();
	inspector.refresh();
}

export function toggleSerializable(editor: EditorWindow, object: GraphObject): void {
	// Read before any node changes, since the clicked object is usually among those that the loop
	// writes to.
	const serializable = !isNodeSerializable(object);
	for (const node of getSelectedSceneNodes(editor)) {
		setNodeSerializable(node, serializable);
	}
	void editor.layout.graph.refresh();
}
