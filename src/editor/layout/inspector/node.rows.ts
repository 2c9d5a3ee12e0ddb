import type { Node, TransformNode, Vector3 } from "korvale";
import { isVector3 } from "../../../tools/guards/math.ts";
import { isArcRotateCamera, isEditorCamera, isLight, isNode } from "../../../tools/guards/nodes.ts";
import { on } from "../../fields/row-kinds.ts";
import { nameRow, positionRow, rotationRow, scalingRow } from "./common-rows.ts";
import { CustomMetadataInspector } from "./custom-metadata.tsx";
import type { ObjectInspector } from "./object-inspector.ts";
import { scriptsRow } from "./script/script.tsx";

/** The node itself, where it has such a vector. */
const having =
	<K extends string>(property: K) =>
	(node: Node): (Node & Record<K, Vector3>) | undefined =>
		isVector3((node as unknown as Record<string, unknown>)[property]) ? (node as Node & Record<K, Vector3>) : undefined;

/** Name, transform and metadata, for all nodes without a table of their own. */
export const inspector: ObjectInspector<Node> = {
	accepts: isNode,
	isStandIn: true,
	rows: [
		{ kind: "section", title: "Common", rows: [nameRow] },
		{
			kind: "section",
			title: "Transforms",
			rows: [
				on(having("position"), [positionRow]),
				// An orbiting camera gets its rotation from its position.
				on((node) => (isArcRotateCamera(node) ? undefined : (having("rotation")(node) as TransformNode | undefined)), [rotationRow]),
				on(having("scaling"), [scalingRow]),
				on(
					(node) => (isLight(node) ? having("direction")(node) : undefined),
					[{ kind: "vector", label: "Direction", property: "direction" }],
				),
			],
		},
		{ ...scriptsRow, when: (node) => !isEditorCamera(node) },
		{ kind: "component", component: CustomMetadataInspector, when: (node) => !isEditorCamera(node) },
	],
};
