/*
 * Describes the inspector of a GridMaterial: the shared section, then the measures of the grid and
 * its two colours.
 */
import type { GridMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { materialSection } from "../common-rows.ts";

/**
 * Transparency is edited through the material's own `opacity` and the pre-multiply switch, not
 * through the shared alpha rows. The limits differ by row: ratio goes from 0 to 10, major unit
 * frequency from 0 to 100, and the visibilities and opacity from 0 to 1.
 */
export const inspector: ObjectInspector<GridMaterial> = {
	accepts: ofClass<GridMaterial>("GridMaterial"),
	rows: [
		materialSection(),
		{
			kind: "section",
			title: "Grid",
			rows: [
				{ kind: "vector", label: "Offset", property: "gridOffset" },
				{ kind: "number", label: "Ratio", property: "gridRatio", min: 0, max: 10 },
				{ kind: "number", label: "Major Unit Frequency", property: "majorUnitFrequency", min: 0, max: 100 },
				{ kind: "number", label: "Minor Unit Visibility", property: "minorUnitVisibility", min: 0, max: 1 },
				{ kind: "number", label: "Visibility", property: "gridVisibility", min: 0, max: 1 },
				{ kind: "number", label: "Opacity", property: "opacity", min: 0, max: 1 },
				{ kind: "switch", label: "Pre-multiply Alpha", property: "preMultiplyAlpha" },
			],
		},
		{
			kind: "section",
			title: "Colors",
			rows: [
				{ kind: "color", label: "Main", property: "mainColor" },
				{ kind: "color", label: "Line", property: "lineColor" },
			],
		},
	],
};
