import { type Mesh, Mesh as MeshClass, type Node } from "korvale";
import { isAbstractMesh, isCamera, isMesh, isNode } from "../../../tools/guards/nodes.ts";
import { createMeshInstance } from "../../../tools/mesh/instance.ts";
import { type CloneNodeOptions, cloneNode } from "../../../tools/node/clone.ts";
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
import type { Editor } from "../../main.tsx";
import { EditorInspectorSwitchField } from "../inspector/fields/switch.tsx";
import { registerCreation } from "./register-creation.ts";

// What the context menu does to the scene by itself.

/** Merges meshes into a new one under the given parent. The sources stay as they are. */
export function mergeMeshes(meshes: Mesh[], parent: Node | null): void {
	try {
		const merged = MeshClass.MergeMeshes(meshes, {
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
		}
	} catch (error) {
		console.error(error);
	}
	onNodesAddedObservable.notify();
}

export function createInstance(editor: Editor, mesh: Mesh): void {
	registerCreation(editor, () => [createMeshInstance(editor, mesh)]);
}

export function cloneObject(editor: Editor, object: Node, options: CloneNodeOptions): void {
	registerCreation(editor, () => {
		const clone = cloneNode(editor, object, options);
		return clone ? [clone] : [];
	});
}

/** Asks first what the clones of meshes share with their sources. */
export async function cloneWithOptions(editor: Editor, object: Node): Promise<void> {
	const options: CloneNodeOptions = { shareGeometry: true, shareSkeleton: true, cloneMaterial: true, cloneThinInstances: true };
	const cloned = [object, ...object.getDescendants()].filter(
		(node) => isNodeVisibleInGraph(node) && !(isAbstractMesh(node) && (node as Mesh)._masterMesh),
	);
	if (cloned.some(isMesh) && !(await showConfirm("Clone options", <CloneOptions options={options} />, { confirmText: "Clone" }))) {
		return;
	}
	cloneObject(editor, object, options);
}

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

function getSelectedSceneNodes(editor: Editor): Node[] {
	return editor.layout.graph
		.getSelectedNodes()
		.map((row) => row.nodeData)
		.filter(isNode);
}

/** The right-clicked node decides the new state, all selected ones take it. */
export function toggleLocked(editor: Editor, node: Node): void {
	const locked = !isNodeLocked(node);
	const active = editor.layout.preview.scene?.activeCamera;
	for (const selected of getSelectedSceneNodes(editor)) {
		setNodeLocked(selected, locked);
		if (isCamera(selected) && selected === active) {
			locked ? selected.detachControl() : selected.attachControl(true);
		}
	}
	editor.layout.preview.gizmo.setAttachedObject(editor.layout.preview.gizmo.attachedNode ?? node);
	void editor.layout.graph.refresh();
	editor.layout.inspector.refresh();
}

export function toggleSerializable(editor: Editor, node: Node): void {
	const serializable = !isNodeSerializable(node);
	for (const selected of getSelectedSceneNodes(editor)) {
		setNodeSerializable(selected, serializable);
	}
	void editor.layout.graph.refresh();
}
