/*
 * Describes the inspector of a GradientMaterial: the shared section with the alpha mode, then the
 * two colours with the numbers that shape the blend, and the lighting switch.
 */
import type { GradientMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { alphaModeRow, materialSection } from "../common-rows.ts";

/**
 * The general alpha row is left out; each colour has an alpha of its own from 0 to 1 instead.
 * Scale may go down to -1, while offset and smoothness have no limits.
 */
export const inspector: ObjectInspector<GradientMaterial> = {
	accepts: ofClass<GradientMaterial>("GradientMaterial"),
	rows: [
		materialSection([alphaModeRow]),
		{
			kind: "section",
			title: "Gradient",
			rows: [
				{ kind: "color", label: "Top", property: "topColor" },
				{ kind: "color", label: "Bottom", property: "bottomColor" },
				{ kind: "number", label: "Top Color Alpha", property: "topColorAlpha", min: 0, max: 1 },
				{ kind: "number", label: "Bottom Color Alpha", property: "bottomColorAlpha", min: 0, max: 1 },
				{ kind: "number", label: "Scale", property: "scale", min: -1, max: 1 },
				{ kind: "number", label: "Offset", property: "offset" },
				{ kind: "number", label: "Smoothness", property: "smoothness" },
			],
		},
		{ kind: "section", title: "Misc", rows: [{ kind: "switch", label: "Disable Lighting", property: "disableLighting" }] },
	],
};
