/*
 * Describes the fields for the volumetric settings of a light. They edit the proxy of these
 * settings, so each change also marks the volumetric lights as dirty. That includes the colour,
 * since its object writes a new array to the same proxy. Each group of rows has a function that
 * returns the object to edit or null, and while the light isn't enabled, only the first switch has
 * one.
 */
import type { Light } from "korvale";
import type { VolumetricLightConfiguration } from "korvale-editor-tools";
import { isDirectionalLight } from "../../../../tools/guards/nodes.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { getColorObject, getVolumetricLightConfigurationProxy, getVolumetricLightOcclusionMode } from "./volumetric.ts";

/**
 * Asks the cached proxy, so the many calls from the rows below create no more than one proxy for
 * each light.
 */
const isEnabled = (light: Light) => getVolumetricLightConfigurationProxy(light).enabled;

/**
 * The scattering direction ends at 0.95 either way, just short of -1 and 1.
 */
const shaftRows: Row<VolumetricLightConfiguration>[] = [
	{ kind: "number", label: "Volume Intensity", property: "volumeIntensity", min: 0, step: 0.0001 },
	{ kind: "number", label: "Scattering Direction", property: "anisotropy", min: -0.95, max: 0.95, step: 0.01 },
	{ kind: "switch", label: "Use Custom Color", property: "useCustomColor" },
];

/** Volumetric light: how a light shows in the fog of the scene. */
export const volumetricRow: Row<Light> = {
	kind: "section",
	title: "Volumetric Lighting",
	tooltip: "Makes this light produce light shafts in the participating medium of the scene.",
	rows: [
		on(getVolumetricLightConfigurationProxy, [{ kind: "switch", label: "Enabled", property: "enabled" }]),
		on((light) => (isEnabled(light) ? getVolumetricLightConfigurationProxy(light) : null), shaftRows),
		on(
			(light) =>
				isEnabled(light) && getVolumetricLightConfigurationProxy(light).useCustomColor
					? getColorObject(getVolumetricLightConfigurationProxy(light), "color")
					: null,
			[{ kind: "color", label: "Color", property: "color" }],
		),
		on(
			(light) => (isEnabled(light) ? getVolumetricLightConfigurationProxy(light) : null),
			[{ kind: "switch", label: "Occluded By Geometry", property: "castVolumetricShadows" }],
		),
		on(
			(light, editor) => {
				// The strength needs an enabled light, shadows that are switched on, and an
				// occlusion that uses the shadow map. The occlusion mode is looked up last, so it
				// isn't worked out for lights that already fail one of the first two.
				const settings = getVolumetricLightConfigurationProxy(light);
				const isShaded = settings.enabled && settings.castVolumetricShadows;
				return isShaded && getVolumetricLightOcclusionMode(light, editor).usesShadowMap ? settings : null;
			},
			[{ kind: "number", label: "Shadow Strength", property: "shadowDarkness", min: 0, max: 1, step: 0.01 }],
		),
		on(
			(light) => (isEnabled(light) && !isDirectionalLight(light) ? getVolumetricLightConfigurationProxy(light) : null),
			[{ kind: "number", label: "Range Multiplier", property: "rangeMultiplier", min: 0, max: 1, step: 0.01 }],
		),
	],
};
