/*
 * Describes the inspector of a LavaMaterial: the shared section, then textures and speeds, the fog
 * and the lighting switches.
 */
import type { LavaMaterial } from "korvale-materials";
import { ofClass } from "../../../../../tools/guards/class-name.ts";
import type { ObjectInspector } from "../../object-inspector.ts";
import { materialSection } from "../common-rows.ts";

/**
 * The fog section edits fogColor and fogDensity, which belong to this material. It is separate
 * from the fogEnabled switch in depthRows, which this table doesn't include. None of the numbers
 * has a limit.
 */
export const inspector: ObjectInspector<LavaMaterial> = {
	accepts: ofClass<LavaMaterial>("LavaMaterial"),
	rows: [
		materialSection(),
		{
			kind: "section",
			title: "Lava",
			rows: [
				{ kind: "texture", label: "Diffuse Texture", property: "diffuseTexture", hideLevel: true },
				{ kind: "texture", label: "Noise Texture", property: "noiseTexture", hideLevel: true },
				{ kind: "number", label: "Speed", property: "speed" },
				{ kind: "number", label: "Moving Speed", property: "movingSpeed" },
				{ kind: "number", label: "Low Frequency Speed", property: "lowFrequencySpeed" },
			],
		},
		{
			kind: "section",
			title: "Fog",
			rows: [
				{ kind: "color", label: "Color", property: "fogColor" },
				{ kind: "number", label: "Density", property: "fogDensity" },
			],
		},
		{
			kind: "section",
			title: "Misc",
			rows: [
				{ kind: "switch", label: "Unlit", property: "unlit" },
				{ kind: "switch", label: "Disable Lighting", property: "disableLighting" },
			],
		},
	],
};
