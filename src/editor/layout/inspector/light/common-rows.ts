/*
 * Holds the row tables from which the inspectors of the single kinds of light are put together.
 * Most rows name a property of the light itself. The intensity mode goes through Brightness
 * instead, because a new mode may need a new radius, too. The label of the intensity and the list
 * of modes read the same table, so a unit is written down just once.
 */
import { type DirectionalLight, Light, type PointLight, type SpotLight, type Vector3 } from "korvale";
import type { EditorWindow } from "../../../editor-window.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { nameRow, typeRow } from "../common-rows.ts";
import { Brightness } from "./brightness.ts";

// Rows that several kinds of light have.

export const commonSection: Row<Light> = { kind: "section", title: "Common", rows: [typeRow, nameRow] };

export const directionRow: Row<{ direction: Vector3 }> = { kind: "vector", label: "Direction", property: "direction" };

export const colorRows: Row<Light>[] = [
	{ kind: "color", label: "Diffuse", property: "diffuse" },
	{ kind: "color", label: "Specular", property: "specular" },
];

const intensityModes = [
	{ text: "Automatic", value: Light.INTENSITYMODE_AUTOMATIC },
	{ text: "Luminous Power", value: Light.INTENSITYMODE_LUMINOUSPOWER, unit: "lm" },
	{ text: "Luminous Intensity", value: Light.INTENSITYMODE_LUMINOUSINTENSITY, unit: "lm/sr" },
	{ text: "Illuminance", value: Light.INTENSITYMODE_ILLUMINANCE, unit: "lm/m²" },
	{ text: "Luminance", value: Light.INTENSITYMODE_LUMINANCE, unit: "cd/m²" },
];

export const intensityRow: Row<Light> = {
	kind: "number",
	// Follows the mode of the light: luminous power gives "Intensity (lm)", while the automatic
	// mode has no unit and leaves "Intensity".
	label({ intensityMode }) {
		const unit = intensityModes.find(({ value }) => value === intensityMode)?.unit;
		return unit ? `Intensity (${unit})` : "Intensity";
	},
	property: "intensity",
};

/** The viewing distance, which is as far as lights need to reach. */
const getSight = (editor: EditorWindow) => editor.layout.preview.camera?.maxZ ?? Number.MAX_VALUE;

export const rangeRow: Row<PointLight | SpotLight> = {
	kind: "number",
	label: "Range",
	property: "range",
	min: 0,
	max: (_, editor) => getSight(editor),
	// A thousandth of the viewing distance, but at most 100: a distance of 10000 gives steps of
	// 10, and without a camera the step is 100.
	step: (_, editor) => Math.min(100, getSight(editor) / 1000),
	// The range of a new light is infinite.
	convert: (_, editor) => ({ show: (range: number) => Math.min(range, getSight(editor)), store: (range: number) => range }),
};

export const physicalRows: Row<PointLight | SpotLight | DirectionalLight>[] = [
	on(
		(light: Light) => new Brightness(light),
		[
			{
				kind: "list",
				label: "Intensity Mode",
				property: "unit",
				items: intensityModes,
				// The list works with mode numbers, but the property is a whole unit. Storing
				// therefore builds one with withMode, so that mode and radius are assigned
				// together and putting back the former unit restores both.
				convert: (brightness) => ({
					show: ({ intensityMode }: Brightness["unit"]) => intensityMode,
					store: (mode: number) => brightness.withMode(mode),
				}),
			},
		],
	),
	{ kind: "number", label: "Radius", property: "radius" },
];
