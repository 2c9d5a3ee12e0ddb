/*
 * Builds the inspector's sections for volumetric lighting and its fog. The rows reach the pipeline
 * through `effect`, then step down to its `configuration`, where nearly all the values are.
 * Whether the engine supports the effect decides between the settings and a note that explains
 * their absence.
 */
import type { Scene } from "korvale";
import {
	VolumetricDebugMode,
	VolumetricFogMode,
	type VolumetricLightingConfiguration,
	type VolumetricLightingRenderingPipeline,
} from "korvale-editor-tools";
import { isVolumetricLightingSupported, volumetricLightingSlotOf } from "../../../../../tools/rendering/volumetric-lighting.ts";
import { on, type Row } from "../../../../fields/row-kinds.ts";
import { getColorObject } from "../../light/volumetric.ts";
import { effectRows, effectSections } from "./effect-rows.ts";

/**
 * Shared by both uses below, so that the lighting and the fog section edit the same pipeline.
 */
const effect = { slotOf: volumetricLightingSlotOf };

/**
 * Pairs four values with fixed names, lowest first: `qualities(12, 24, 40, 128)` offers 12 as Low
 * and 128 as Ultra.
 */
const qualities = (low: number, medium: number, high: number, ultra: number) => [
	{ text: "Low", value: low },
	{ text: "Medium", value: medium },
	{ text: "High", value: high },
	{ text: "Ultra", value: ultra },
];

const fogModes = [
	{ text: "Exponential", value: VolumetricFogMode.Exponential },
	{ text: "Exponential Squared", value: VolumetricFogMode.ExponentialSquared },
	{ text: "Linear", value: VolumetricFogMode.Linear },
];

const debugModes = [
	{ text: "None", value: VolumetricDebugMode.None },
	{ text: "Scattering", value: VolumetricDebugMode.Scattering },
	{ text: "Transmittance", value: VolumetricDebugMode.Transmittance },
	{ text: "Light Count", value: VolumetricDebugMode.LightCount },
];

/**
 * Linear fog is set by a start and an end, the other modes by a density. The rows below use this
 * test both ways, so that only the fitting fields show.
 */
const isLinear = ({ fogMode }: VolumetricLightingConfiguration) => fogMode === VolumetricFogMode.Linear;

const configurationRows: Row<VolumetricLightingConfiguration>[] = [
	{ kind: "number", label: "Intensity", property: "intensity", min: 0, step: 0.01 },
	{ kind: "list", label: "Steps", property: "steps", items: qualities(12, 24, 40, 128) },
	{ kind: "list", label: "Resolution Scale", property: "resolutionScale", items: qualities(0.25, 0.5, 0.75, 1) },
	{ kind: "switch", label: "Temporal Accumulation", property: "temporalAccumulation" },
	{
		kind: "number",
		label: "Factor",
		property: "temporalAccumulationFactor",
		min: 0.005,
		max: 0.3,
		step: 0.001,
		// The factor weighs accumulated frames, so it shows only while accumulation is on.
		when: ({ temporalAccumulation }) => temporalAccumulation,
	},
	{ kind: "list", label: "Mode", property: "fogMode", items: fogModes },
	{ kind: "number", label: "Density", property: "fogDensity", min: 0, step: 0.0001, when: (configuration) => !isLinear(configuration) },
	{ kind: "number", label: "Start", property: "fogStart", min: 0, step: 1, when: isLinear },
	{ kind: "number", label: "End", property: "fogEnd", min: 0, step: 1, when: isLinear },
	{ kind: "number", label: "Max Distance", property: "maxDistance", min: 1, step: 1 },
	{ kind: "list", label: "Debug", property: "debugMode", items: debugModes },
];

/**
 * The first two sections share a title but have opposite conditions, so exactly one of them shows.
 * A change to one condition has to be made in the other too.
 */
export const volumetricLightingSections: Row<Scene>[] = [
	{
		kind: "section",
		title: "Volumetric Lighting",
		when: (_scene, editor) => !isVolumetricLightingSupported(editor),
		rows: [{ kind: "info", text: () => "Volumetric lighting requires a WebGL 2 engine and is not supported here." }],
	},
	{
		kind: "section",
		title: "Volumetric Lighting",
		when: (_scene, editor) => isVolumetricLightingSupported(editor),
		rows: [effectRows(effect, [on(({ configuration }) => configuration, configurationRows)])],
	},
	effectSections(effect, [
		{
			kind: "section",
			title: "Volumetric Fog",
			rows: [
				on(
					({ configuration }: VolumetricLightingRenderingPipeline) => getColorObject(configuration, "ambientColor"),
					[{ kind: "color", label: "Ambient", property: "color" }],
				),
				on(
					({ configuration }) => configuration,
					[{ kind: "number", label: "Ambient Intensity", property: "ambientIntensity", min: 0, step: 0.01 }],
				),
			],
		},
	]),
];
