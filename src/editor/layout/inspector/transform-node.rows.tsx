/*
 * Declares the inspector of transform nodes and scene links as data: a guard that accepts either
 * kind, and a list of rows in the order they are shown. The name and the three transforms use the
 * shared rows. The static switch is wrapped in ensureNodeMetadata, because isStaticGroup belongs
 * to the metadata of a node and not to the node itself.
 */
import type { TransformNode } from "korvale";
import { anyOf } from "../../../tools/guards/class-name.ts";
import { isTransformNode } from "../../../tools/guards/nodes.ts";
import { isSceneLinkNode } from "../../../tools/guards/scene.ts";
import { ensureNodeMetadata } from "../../../tools/node/metadata.ts";
import { on } from "../../fields/row-kinds.ts";
import { nameRow, positionRow, rotationRow, scalingRow } from "./common-rows.ts";
import { CustomMetadataInspector } from "./custom-metadata.tsx";
import type { ObjectInspector } from "./object-inspector.ts";
import { scriptsRow } from "./script/script.tsx";

/**
 * Created once when the module loads, since nothing in it depends on the node being shown.
 */
const staticGroupTooltip = (
	<>
		When checked, all descendants will be considered as static and their transforms will be frozen by default at runtime.
		<br />
		This is useful for optimization purposes when you know that a group of objects will not move during the game.
	</>
);

/** Empty nodes that group others, and links to other scenes. */
export const inspector: ObjectInspector<TransformNode> = {
	accepts: anyOf<TransformNode>(isTransformNode, isSceneLinkNode),
	rows: [
		{ kind: "section", title: "Common", rows: [nameRow] },
		{
			kind: "section",
			title: "Transforms",
			rows: [
				positionRow,
				rotationRow,
				scalingRow,
				on(ensureNodeMetadata, [{ kind: "switch", label: "Is Static Group", tooltip: staticGroupTooltip, property: "isStaticGroup" }]),
			],
		},
		scriptsRow,
		{ kind: "component", component: CustomMetadataInspector },
	],
};
