/*
 * Describes the inspector of a SkyMaterial: the shared section with alpha mode and transparency
 * mode, then the numbers that shape the sky, and the fog and depth switches.
 */
import type { SkyMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { alphaModeRow, materialSection, transparencyModeRow } from "../common-rows.ts";

/**
 * The limits aren't uniform: luminance starts at 0.01 and so can't be set to 0, while Rayleigh and
 * the Mie coefficient may go slightly below 0. Fog has a row of its own here because depthRows
 * would also bring the two Z offsets.
 */
export const inspector: ObjectInspector<SkyMaterial> = {
	accepts: ofClass<SkyMaterial>("SkyMaterial"),
	rows: [
		materialSection([alphaModeRow, transparencyModeRow]),
		{
			kind: "section",
			title: "Sky",
			rows: [
				{ kind: "number", label: "Inclination", property: "inclination", min: -0.6, max: 0.6 },
				{ kind: "number", label: "azimuth", property: "azimuth", min: 0, max: 1 },
				{ kind: "number", label: "Luminance", property: "luminance", min: 0.01 },
				{ kind: "number", label: "Turbidity", property: "turbidity", min: 0 },
				{ kind: "number", label: "Rayleigh", property: "rayleigh", min: -0.22 },
				{ kind: "number", label: "Mie Coefficient", property: "mieCoefficient", min: -0.1, max: 1 },
				{ kind: "number", label: "Mie Directional G", property: "mieDirectionalG", min: 0, max: 1 },
				{ kind: "switch", label: "Dithering", property: "dithering" },
			],
		},
		{
			kind: "section",
			title: "Misc",
			rows: [
				{ kind: "switch", label: "Fog Enabled", property: "fogEnabled" },
				{ kind: "switch", label: "Use Logarithmic Depth", property: "useLogarithmicDepth" },
			],
		},
	],
};
