/*
 * Describes the inspector section of a clustered light container as a plain table, in which each
 * row names the property that its field edits.
 */
import type { ClusteredLightContainer } from "korvale";
import { isClusteredLightContainer } from "../../../../tools/guards/nodes.ts";
import type { ObjectInspector } from "../object-inspector.ts";

/**
 * Shared by the three counts. They start at 1, since a grid with 0 parts along one axis would have
 * no cells.
 */
const parts = { min: 1, max: 128, step: 1 };

export const inspector: ObjectInspector<ClusteredLightContainer> = {
	accepts: isClusteredLightContainer,
	rows: [
		{
			kind: "section",
			title: "Clustered Light Container",
			rows: [
				{ kind: "number", label: "Horizontal Tiles", property: "horizontalTiles", ...parts },
				{ kind: "number", label: "Vertical Tiles", property: "verticalTiles", ...parts },
				{ kind: "number", label: "Depth Slices", property: "depthSlices", ...parts },
				{ kind: "number", label: "Max Range", property: "maxRange", min: 1, max: 30000, step: 1 },
			],
		},
	],
};
