/*
 * Describes the inspector of a sound node. Name, transforms and scripts show with or without a
 * sound, and so does the file component, because a drop on it is what gives the node a sound.
 * Volume and the spatial switch wait for that sound, and the remaining rows also wait for the
 * switch.
 */
import type { SoundNode } from "../../../../kinds/sound/sound-node.ts";
import { isSoundNode } from "../../../../tools/guards/sound.ts";
import type { Row } from "../../../fields/row-kinds.ts";
import { nameRow, positionRow, rotationRow, scalingRow } from "../common-rows.ts";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { SoundFile } from "./sound-file.tsx";

/**
 * Inside the body, `isSpatial` is the node's property from the parameter, not this function. A
 * node without a sound fails the test even if its flag is set.
 */
const isSpatial = ({ sound, isSpatial }: SoundNode) => sound !== null && isSpatial;

/**
 * Each row carries the condition itself, since they are spread into a section whose other rows
 * show under weaker conditions.
 */
const spatialRows: Row<SoundNode>[] = [
	{ kind: "switch", label: "Auto Update Spatial", property: "autoUpdateSpatial", when: isSpatial },
	{
		kind: "list",
		label: "Distance Model",
		property: "distanceModel",
		when: isSpatial,
		items: [
			{ text: "Linear", value: "linear" },
			{ text: "Inverse", value: "inverse" },
			{ text: "Exponential", value: "exponential" },
		],
	},
	{
		kind: "list",
		label: "Panning Model",
		property: "panningModel",
		when: isSpatial,
		items: [
			{ text: "HRTF", value: "HRTF" },
			{ text: "Equal Power", value: "equalpower" },
		],
	},
	{ kind: "number", label: "Max Distance", property: "maxDistance", min: 0, max: 1e8, step: 1, when: isSpatial },
];

export const inspector: ObjectInspector<SoundNode> = {
	accepts: isSoundNode,
	rows: [
		{ kind: "section", title: "Common", rows: [nameRow] },
		{ kind: "section", title: "Transforms", rows: [positionRow, rotationRow, scalingRow] },
		scriptsRow,
		{
			kind: "section",
			title: "Sound",
			rows: [
				{ kind: "component", component: SoundFile },
				{ kind: "number", label: "Volume", property: "volume", min: 0, max: 1, step: 0.01, when: (node) => node.sound !== null },
				{ kind: "switch", label: "Spatial", property: "isSpatial", when: (node) => node.sound !== null },
				...spatialRows,
			],
		},
	],
};
