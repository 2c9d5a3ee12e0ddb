/*
 * Puts together the inspector of directional lights from the shared rows. These lights get a
 * position as well as a direction, but no range and no cluster switch, since both of those are
 * typed for point and spot lights. The table holds no state: its rows work on whichever light is
 * shown.
 */
import type { DirectionalLight } from "korvale";
import { isDirectionalLight } from "../../../../tools/guards/nodes.ts";
import { positionRow } from "../common-rows.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { colorRows, commonSection, directionRow, intensityRow, physicalRows } from "./common-rows.ts";
import { shadowRows } from "./shadow-rows.ts";
import { volumetricRow } from "./volumetric-rows.ts";

export const inspector: ObjectInspector<DirectionalLight> = {
	accepts: isDirectionalLight,
	rows: [
		commonSection,
		{ kind: "section", title: "Transforms", rows: [positionRow, directionRow] },
		{
			kind: "section",
			title: "Light",
			rows: [...colorRows, { kind: "divider" }, intensityRow, { kind: "divider" }, ...physicalRows],
		},
		scriptsRow,
		...shadowRows,
		volumetricRow,
		{ kind: "component", component: CustomMetadataInspector },
	],
};
