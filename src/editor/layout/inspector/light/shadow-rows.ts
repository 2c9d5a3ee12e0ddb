/*
 * Describes the shadow fields of a light: the kind of generator, the generator's own values and
 * the softness of the edges. The function given to on() picks the object that the rows after it
 * edit, and returns null if there is nothing to edit. Type, map size and refresh rate go through
 * LightShadows, the other values mostly straight to the generator. A clustered light gets a notice
 * instead of all these fields.
 */
import { type Light, RenderTargetTexture, ShadowGenerator, type SpotLight } from "korvale";
import { isPointLight, isSpotLight } from "../../../../tools/guards/nodes.ts";
import { isCascadedShadowGenerator } from "../../../../tools/guards/shadows.ts";
import { isClusteredLight } from "../../../../tools/light/cluster.ts";
import { getPowerOfTwoSizesUntil } from "../../../../tools/maths/power-of-two.ts";
import { generatorTypes, LightShadows } from "../../../edits/light-shadows.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";

const typeItems = [
	{ text: "None", value: "none" },
	{ text: "Classic", value: "classic" },
	{ text: "Cascaded", value: "cascaded" },
];
/**
 * The text is made from the number, so a size of 1024 reads "1024px" while 1024 itself is stored.
 */
const sizeItems = getPowerOfTwoSizesUntil(4096, 256).map((size) => ({ text: `${size}px`, value: size }));
const rateItems = [
	{ text: "Once", value: RenderTargetTexture.REFRESHRATE_RENDER_ONCE },
	{ text: "2 Frames", value: RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYTWOFRAMES },
	{ text: "Every Frame", value: RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYFRAME },
];
const qualityItems = [
	{ text: "Low", value: ShadowGenerator.QUALITY_LOW },
	{ text: "Medium", value: ShadowGenerator.QUALITY_MEDIUM },
	{ text: "High", value: ShadowGenerator.QUALITY_HIGH },
];
/**
 * Part of both lists below, so shadows can be left unfiltered with any kind of light.
 */
const noFilter = { text: "None", value: "none" };
/**
 * The choice for point lights. The two filters in the next list are offered to the other kinds
 * only.
 */
const pointFilters = [noFilter, { text: "Poisson Sampling", value: "poisson" }];
const flatFilters = [
	noFilter,
	{ text: "Percentage Closer Filtering", value: "percentageCloser" },
	{ text: "Contact Hardening Shadow", value: "contactHardening" },
];

/**
 * Null for a light without a generator, so the rows for its values have no object then.
 */
const getGenerator = (light: Light) => light.getShadowGenerator();

const generatorRows: Row<ShadowGenerator>[] = [
	{ kind: "number", label: "Bias", property: "bias", min: 0, max: 1, step: 0.000001 },
	{ kind: "number", label: "Normal Bias", property: "normalBias", min: 0, max: 1, step: 0.000001 },
	{ kind: "number", label: "Darkness", property: "darkness", min: 0, max: 1, step: 0.01 },
];

/**
 * The two transparency switches are for any generator. The nested rows are for cascaded ones: the
 * guard returns the same generator or null, so a classic generator shows just the two switches.
 */
const transparencyRows: Row<ShadowGenerator>[] = [
	{ kind: "switch", label: "Enable Transparency Shadow", property: "transparencyShadow" },
	{ kind: "switch", label: "Enable Soft Transparent Shadow", property: "enableSoftTransparentShadow" },
	on(
		(generator) => (isCascadedShadowGenerator(generator) ? generator : null),
		[
			{ kind: "switch", label: "Stabilize Cascades", property: "stabilizeCascades" },
			{ kind: "switch", label: "Depth Clamp", property: "depthClamp" },
			{ kind: "switch", label: "Auto Calc Depth Bounds", property: "autoCalcDepthBounds" },
			{
				kind: "number",
				label: "Auto Calc Depth Bounds Refresh Rate",
				property: "autoCalcDepthBoundsRefreshRate",
				min: 0,
				max: 60,
				step: 1,
				// The rate matters only while the depth bounds are calculated automatically, so it
				// comes and goes with the switch above it.
				when: (generator) => generator.autoCalcDepthBounds,
			},
			{ kind: "number", label: "Lambda", property: "lambda", min: 0, max: 1 },
			{ kind: "number", label: "Blend Percentage", property: "cascadeBlendPercentage", min: 0, max: 1 },
			{ kind: "number", label: "Penumbra Darkness", property: "penumbraDarkness", min: 0, max: 1 },
		],
	),
];

/**
 * The list chooses the filter, and each row after it asks the generator whether one certain filter
 * is in use. Blur scale, for example, is offered with Poisson sampling and is gone without it.
 */
const softRows: Row<ShadowGenerator>[] = [
	{
		kind: "list",
		label: "Soft Shadows Type",
		property: "_filter",
		// The object of these rows is the generator, so the kind of light has to be asked of the
		// light it belongs to.
		items: (generator) => (isPointLight(generator.getLight()) ? pointFilters : flatFilters),
	},
	{
		kind: "number",
		label: "Blur Scale",
		property: "blurScale",
		min: 0,
		max: 10,
		step: 0.1,
		when: (generator) => generator.usePoissonSampling,
	},
	{
		kind: "list",
		label: "Filtering Quality",
		property: "filteringQuality",
		items: qualityItems,
		when: (generator) => generator.usePercentageCloserFiltering,
	},
	{
		kind: "number",
		label: "Light Size UV Ratio",
		property: "contactHardeningLightSizeUVRatio",
		min: 0,
		max: 1,
		step: 0.001,
		when: (generator) => generator.useContactHardeningShadow,
	},
];

/** The shadows of a light, and how soft their edges are. */
export const shadowRows: Row<Light>[] = [
	{
		kind: "section",
		title: "Shadows",
		when: isClusteredLight,
		rows: [{ kind: "info", text: () => "Shadows are not supported for lights in a clustered light container." }],
	},
	{
		kind: "section",
		title: "Shadows",
		// The exact opposite of the condition above, so one of the two sections titled "Shadows"
		// is shown, and never both.
		when: (light, editor) => !isClusteredLight(light, editor),
		rows: [
			on(
				(light) => new LightShadows(light),
				[
					{ kind: "list", label: "Generator Type", property: "generator", items: typeItems, convert: generatorTypes },
					{
						kind: "list",
						label: "Generator Size",
						property: "mapSize",
						items: sizeItems,
						// The type is offered even without a generator, since that is where one is
						// chosen. A map size needs a generator that already exists.
						when: ({ generator }) => generator !== null,
					},
					{ kind: "divider", when: ({ generator }) => generator !== null },
				],
			),
			on(
				(light): SpotLight | null => (isSpotLight(light) && light.getShadowGenerator() ? light : null),
				[{ kind: "number", label: "Angle", property: "shadowAngleScale", min: 0, max: Math.PI * 2 }],
			),
			on(getGenerator, generatorRows),
			on(
				(light) => (light.getShadowGenerator() ? new LightShadows(light) : null),
				[{ kind: "list", label: "Refresh Rate", property: "refreshRate", items: rateItems }],
			),
			on(getGenerator, transparencyRows),
		],
	},
	{
		kind: "section",
		title: "Soft Shadows",
		// Without a generator there is no filter to choose. Clustered lights are ruled out here as
		// well, since the notice in the first section has no counterpart in this one.
		when: (light, editor) => light.getShadowGenerator() !== null && !isClusteredLight(light, editor),
		rows: [on(getGenerator, softRows)],
	},
];
