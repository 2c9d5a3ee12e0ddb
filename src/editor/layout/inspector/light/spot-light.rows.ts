/*
 * Puts together the inspector of spot lights, which have a position and a direction and, beyond
 * the shared rows, an angle and an exponent. The angle is kept in radians and shown in degrees, so
 * its upper limit of π reads as 180. The cluster switch is listed for each spot light and disables
 * itself where clustering isn't possible. As with point lights, a clustered one gets a notice
 * instead of its shadow fields.
 */
import type { SpotLight } from "korvale";
import { isSpotLight } from "../../../../tools/guards/nodes.ts";
import { positionRow } from "../common-rows.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { ClusterSwitch } from "./cluster-switch.tsx";
import { colorRows, commonSection, directionRow, intensityRow, physicalRows, rangeRow } from "./common-rows.ts";
import { shadowRows } from "./shadow-rows.ts";
import { volumetricRow } from "./volumetric-rows.ts";

export const inspector: ObjectInspector<SpotLight> = {
	accepts: isSpotLight,
	rows: [
		commonSection,
		{ kind: "section", title: "Transforms", rows: [positionRow, directionRow] },
		{
			kind: "section",
			title: "Light",
			rows: [
				...colorRows,
				{ kind: "divider" },
				rangeRow,
				{ kind: "divider" },
				intensityRow,
				{ kind: "divider" },
				...physicalRows,
				{ kind: "component", component: ClusterSwitch },
				{ kind: "divider" },
				{ kind: "number", label: "Angle", property: "angle", asDegrees: true, min: 0, max: Math.PI, step: 0.1 },
				{ kind: "number", label: "Exponent", property: "exponent" },
			],
		},
		scriptsRow,
		...shadowRows,
		volumetricRow,
		{ kind: "component", component: CustomMetadataInspector },
	],
};
