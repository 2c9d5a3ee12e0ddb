/*
 * Makes instances and clones of objects in the scene, each call as a single undo step through
 * `createObjects`. `cloneWithOptions` stands before `cloneObjects`: it asks which data to share,
 * if meshes are among the objects, and passes on the options as the user has left them.
 */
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

export function createInstance(editor: EditorWindow, ...meshes: Mesh[]): void {
	createObjects(editor, () => meshes.flatMap((mesh) => createInstances(editor, mesh, 1)));
}

/**
 * An object for which `cloneNode` gives nothing is left out, and the others are cloned all the
 * same.
 */
export function cloneObjects(editor: EditorWindow, objects: readonly GraphObject[], options: CloneNodeOptions): void {
	createObjects(editor, () => objects.flatMap((object) => cloneNode(editor, object, options) ?? []));
}

/** First asks which data the cloned meshes should share with their sources. */
export async function cloneWithOptions(editor: EditorWindow, objects: readonly GraphObject[]): Promise<void> {
	// The switches in the dialog write into this very object, so it holds the user's choice when
	// the question has been answered.
	const options: CloneNodeOptions = { shareGeometry: true, shareSkeleton: true, cloneMaterial: true, cloneThinInstances: true };
	// Descendants count as well: a group without a shape of its own still brings up the question
	// if a mesh hangs below it.
	const cloned = objects.filter(isNode).flatMap((node) => [node, ...node.getDescendants()].filter((one) => isNodeVisibleInGraph(one)));
	const hasMeshes = cloned.some((node) => isMesh(node) && !node._masterMesh);
	const isWanted =
		!hasMeshes ||
		(await showConfirm("Clone options", <CloneOptions options={options} />, {
			confirmText: "Clone",
			isHarmless: true,
		}));
	// Some may have been removed while the question was open.
	const present = objects.filter((object) => !isNode(object) || isPresent(editor, object));
	// Without this check, an empty step would enter the history when all objects have gone
	// meanwhile.
	if (isWanted && present.length > 0) {
		cloneObjects(editor, present, options);
	}
}

const cloneSwitches: [label: string, property: keyof CloneNodeOptions][] = [
	["Share Geometry", "shareGeometry"],
	["Share Skeleton", "shareSkeleton"],
	["Clone Material", "cloneMaterial"],
	["Clone Thin Instances", "cloneThinInstances"],
];

/**
 * The choices are no edits of the scene, hence `noUndoRedo`: an undo after cloning removes the
 * clones and doesn't turn a switch back.
 */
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
