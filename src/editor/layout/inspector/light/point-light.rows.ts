/*
 * Puts together the inspector of point lights from the shared rows. A point light shines to all
 * sides, so its transforms have a position and no direction. The cluster switch affects more than
 * its own section: once the light is clustered, the shadow rows further down show a notice in
 * place of their fields.
 */
import type { PointLight } from "korvale";
import { isPointLight } from "../../../../tools/guards/nodes.ts";
import { positionRow } from "../common-rows.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { ClusterSwitch } from "./cluster-switch.tsx";
import { colorRows, commonSection, intensityRow, physicalRows, rangeRow } from "./common-rows.ts";
import { shadowRows } from "./shadow-rows.ts";
import { volumetricRow } from "./volumetric-rows.ts";

export const inspector: ObjectInspector<PointLight> = {
	accepts: isPointLight,
	rows: [
		commonSection,
		{ kind: "section", title: "Transforms", rows: [positionRow] },
		{
			kind: "section",
			title: "Light",
			rows: [
				...colorRows,
				{ kind: "divider" },
				intensityRow,
				rangeRow,
				{ kind: "divider" },
				...physicalRows,
				{ kind: "component", component: ClusterSwitch },
			],
		},
		scriptsRow,
		...shadowRows,
		volumetricRow,
		{ kind: "component", component: CustomMetadataInspector },
	],
};
