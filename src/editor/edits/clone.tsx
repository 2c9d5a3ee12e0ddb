import type { Mesh } from "korvale";
import { cloneNode } from "../../kinds/clone.ts";
import type { CloneNodeOptions } from "../../kinds/kind.ts";
import { isMesh, isNode } from "../../tools/guards/nodes.ts";
import { isNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { showConfirm } from "../../ui/dialog.tsx";
import type { EditorWindow } from "../editor-window.ts";
import { EditorInspectorSwitchField } from "../fields/switch.tsx";
import type { GraphObject } from "../graph-object.ts";
import { createInstances } from "./create-instance.ts";
import { createObjects } from "./create-objects.ts";
import { isPresent } from "./scene-order.ts";

export function createInstance(editor: EditorWindow, mesh: Mesh): void {
	createObjects(editor, () => createInstances(editor, mesh, 1));
}

export function cloneObject(editor: EditorWindow, object: GraphObject, options: CloneNodeOptions): void {
	createObjects(editor, () => {
		const clone = cloneNode(editor, object, options);
		return clone ? [clone] : [];
	});
}

/** First asks which data the cloned meshes should share with their sources. */
export async function cloneWithOptions(editor: EditorWindow, object: GraphObject): Promise<void> {
	const options: CloneNodeOptions = { shareGeometry: true, shareSkeleton: true, cloneMaterial: true, cloneThinInstances: true };
	const cloned = isNode(object) ? [object, ...object.getDescendants()].filter((node) => isNodeVisibleInGraph(node)) : [];
	const hasMeshes = cloned.some((node) => isMesh(node) && !node._masterMesh);
	const isWanted =
		!hasMeshes ||
		(await showConfirm("Clone options", <CloneOptions options={options} />, {
			confirmText: "Clone",
			isHarmless: true,
		}));
	// The object may have been removed while the question was open.
	if (isWanted && (!isNode(object) || isPresent(editor, object))) {
		cloneObject(editor, object, options);
	}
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
