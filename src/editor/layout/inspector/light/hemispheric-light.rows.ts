/*
 * Puts together the inspector of hemispheric lights, with a direction but no position, and a
 * ground colour ahead of the shared ones. The physical rows are left out, so the intensity mode
 * can't be chosen here, though the label of the intensity still follows it.
 */
import type { HemisphericLight } from "korvale";
import { isHemisphericLight } from "../../../../tools/guards/nodes.ts";
import { CustomMetadataInspector } from "../custom-metadata.tsx";
import type { ObjectInspector } from "../object-inspector.ts";
import { scriptsRow } from "../script/script.tsx";
import { colorRows, commonSection, directionRow, intensityRow } from "./common-rows.ts";

export const inspector: ObjectInspector<HemisphericLight> = {
	accepts: isHemisphericLight,
	rows: [
		commonSection,
		{ kind: "section", title: "Transforms", rows: [directionRow] },
		{
			kind: "section",
			title: "Light",
			rows: [{ kind: "color", label: "Ground", property: "groundColor" }, ...colorRows, { kind: "divider" }, intensityRow],
		},
		scriptsRow,
		{ kind: "component", component: CustomMetadataInspector },
	],
};
