/*
 * Describes as data how the inspector edits the default rendering pipeline of the scene's active
 * camera. Each row names a property path on the object it is given. `on` hands a part of that
 * object to its rows, which are hidden while the part is null, and `when` hides a row by a
 * condition. The first exported section holds the switch that creates the pipeline, and the
 * sections of the single stages show only while it exists. A stage keeps its own switch outside
 * the inner `on`, so that it can be turned on again.
 */
import { type DefaultRenderingPipeline, DepthOfFieldEffectBlurLevel, type ImageProcessing, type Scene, TonemappingOperator } from "korvale";
import { defaultPipeline } from "../../../../../tools/rendering/edited-effects.ts";
import { on, type Row } from "../../../../fields/row-kinds.ts";
import { effectRows, effectSections } from "./effect-rows.ts";

type Pipeline = DefaultRenderingPipeline;

/**
 * Goes through the keys of the names and not of the values, since a numeric enum also holds its
 * names under its numbers at run time, and those would turn up as items. The key "HejiDawson"
 * gives the text "Heji Dawson" with the enum's number as value.
 */
const listItems = <Name extends string>(names: Record<Name, string>, values: Record<Name, number>) =>
	(Object.keys(names) as Name[]).map((name) => ({ text: names[name], value: values[name] })); // nothing else is in there

/**
 * The keys are the beginnings of property names and the values are titles, so a key can't be
 * reworded like a title can. The blocks follow the order of the keys.
 */
const curveBands = { global: "Global", highlights: "Highlights", midtones: "Midtones", shadows: "Shadows" } as const;

type Band = keyof typeof curveBands;

/**
 * Puts the property paths together from the band and the slider's name: "shadows" gives
 * colorCurves.shadowsHue, colorCurves.shadowsExposure and so on. The hue is an angle from 0 to
 * 360, while the other three go both ways from 0.
 */
const curveSliders = (band: Band): Row<ImageProcessing>[] => [
	{ kind: "slider", label: "Hue", property: `colorCurves.${band}Hue`, min: 0, max: 360, defaultValue: 30 },
	...(["Exposure", "Density", "Saturation"] as const).map(
		(name): Row<ImageProcessing> => ({
			kind: "slider",
			label: name,
			property: `colorCurves.${band}${name}`,
			min: -100,
			max: 100,
			defaultValue: 0,
		}),
	),
];

/**
 * The one section about image processing that shows while it is off, since it holds the switch.
 * That switch is a property of the pipeline, and the rows below it edit the pipeline's image
 * processing object.
 */
const imageProcessing: Row<Pipeline> = {
	kind: "section",
	title: "Image Processing",
	rows: [
		{ kind: "switch", label: "Enabled", property: "imageProcessingEnabled" },
		on(
			(pipeline) => pipeline.imageProcessing,
			[
				{ kind: "number", label: "Exposure", property: "exposure" },
				{ kind: "number", label: "Contrast", property: "contrast" },
				{ kind: "switch", label: "From Linear Space", property: "fromLinearSpace" },
				{ kind: "switch", label: "Tone Mapping Enabled", property: "toneMappingEnabled" },
				{
					kind: "list",
					label: "Tone Mapping Type",
					property: "toneMappingType",
					items: listItems(
						{ Hable: "Hable", Reinhard: "Reinhard", HejiDawson: "Heji Dawson", Photographic: "Photographic" },
						TonemappingOperator,
					),
					// Receives the image processing object that `on` passes down, not the
					// pipeline.
					when: ({ toneMappingEnabled }) => toneMappingEnabled,
				},
				{ kind: "switch", label: "Dithering Enabled", property: "ditheringEnabled" },
				{
					kind: "number",
					label: "Dithering Intensity",
					property: "ditheringIntensity",
					when: ({ ditheringEnabled }) => ditheringEnabled,
				},
			],
		),
	],
};

const colorGrading: Row<Pipeline> = {
	kind: "section",
	title: "Color Grading",
	// Hides the whole section, its switch included, while image processing is off. The rows still
	// get the pipeline here, so their paths begin with "imageProcessing.".
	when: ({ imageProcessingEnabled }) => imageProcessingEnabled,
	rows: [
		{ kind: "switch", label: "Enabled", property: "imageProcessing.colorGradingEnabled" },
		{
			kind: "texture",
			label: "Texture",
			property: "imageProcessing.colorGradingTexture",
			accept3dlTexture: true,
			// Image processing may be missing, and then the condition still has to be a boolean.
			when: ({ imageProcessing }) => imageProcessing?.colorGradingEnabled ?? false,
			rows: [{ kind: "switch", label: "Use Green Depth", property: "imageProcessing.colorGradingWithGreenDepth" }],
		},
	],
};

const colorCurves: Row<Pipeline> = {
	kind: "section",
	title: "Color Curves",
	when: ({ imageProcessingEnabled }) => imageProcessingEnabled,
	rows: [
		on(
			({ imageProcessing }) => imageProcessing,
			[
				{ kind: "switch", label: "Enabled", property: "colorCurvesEnabled" },
				...(Object.keys(curveBands) as Band[]).map(
					(band): Row<ImageProcessing> => ({
						kind: "block",
						title: curveBands[band],
						// The sliders write into the colorCurves object, so being enabled isn't
						// enough: without the object, their paths lead nowhere.
						when: ({ colorCurvesEnabled, colorCurves }) => colorCurvesEnabled && colorCurves !== null,
						rows: curveSliders(band),
					}),
				),
			],
		),
	],
};

/**
 * Bloom's values are properties of the pipeline itself, so the condition returns the pipeline or
 * null, where sharpen and grain return an object of their own.
 */
const bloom: Row<Pipeline> = {
	kind: "section",
	title: "Bloom",
	rows: [
		{ kind: "switch", label: "Enabled", property: "bloomEnabled" },
		on(
			(pipeline) => (pipeline.bloomEnabled ? pipeline : null),
			[
				{ kind: "number", label: "Threshold", property: "bloomThreshold" },
				{ kind: "number", label: "Weight", property: "bloomWeight" },
				{ kind: "number", label: "Scale", property: "bloomScale", min: 0, max: 1 },
				{ kind: "number", label: "Kernal", property: "bloomKernel", step: 1, min: 0, max: 512 },
			],
		),
	],
};

/**
 * The flag decides whether the amounts show, and the rows then edit the sharpen object directly,
 * which is why their property names have no prefix.
 */
const sharpen: Row<Pipeline> = {
	kind: "section",
	title: "Sharpen",
	rows: [
		{ kind: "switch", label: "Enabled", property: "sharpenEnabled" },
		on(
			(pipeline) => (pipeline.sharpenEnabled ? pipeline.sharpen : null),
			[
				{ kind: "number", label: "Edge Amount", property: "edgeAmount" },
				{ kind: "number", label: "Color Amount", property: "colorAmount" },
			],
		),
	],
};

const grain: Row<Pipeline> = {
	kind: "section",
	title: "Grain",
	rows: [
		{ kind: "switch", label: "Enabled", property: "grainEnabled" },
		on(
			(pipeline) => (pipeline.grainEnabled ? pipeline.grain : null),
			[
				{ kind: "number", label: "Intensity", property: "intensity" },
				{ kind: "switch", label: "Animated", property: "animated" },
			],
		),
	],
};

/** The viewing distance: one step of a drag changes the value by a thousandth of it. */
const sight = (pipeline: Pipeline) => pipeline.getScene().activeCamera?.maxZ ?? 0;

/**
 * The rows keep the pipeline as their object because the blur level lies on it. The lens values
 * are reached through the "depthOfField." prefix.
 */
const depthOfField: Row<Pipeline> = {
	kind: "section",
	title: "Depth-of-field",
	rows: [
		{ kind: "switch", label: "Enabled", property: "depthOfFieldEnabled" },
		on(
			(pipeline) => (pipeline.depthOfFieldEnabled ? pipeline : null),
			[
				{
					kind: "list",
					label: "Blur Level",
					property: "depthOfFieldBlurLevel",
					items: listItems({ Low: "Low", Medium: "Medium", High: "High" }, DepthOfFieldEffectBlurLevel),
				},
				{ kind: "number", label: "Lens Size", property: "depthOfField.lensSize", step: 0.1, min: 0 },
				{ kind: "number", label: "F-stop", property: "depthOfField.fStop", step: 0.01, min: 0 },
				{
					kind: "number",
					label: "Focus Distance",
					property: "depthOfField.focusDistance",
					tooltip: "In thousandths of a centimeter: 100000 is one meter.",
					min: 0,
					// A function, because the step depends on the camera: with a maxZ of 10000,
					// the step is 10.
					step: (pipeline) => sight(pipeline) / 1000,
					// The value counts thousandths of a scene unit, so the viewing distance times
					// 1000 is the farthest useful focus: a maxZ of 10000 allows up to 10000000.
					// Without an active camera, both this and the step are 0.
					max: (pipeline) => sight(pipeline) * 1000,
				},
				{ kind: "number", label: "Focal Length", property: "depthOfField.focalLength", step: 0.01, min: 0 },
			],
		),
	],
};

/**
 * The outer `on` moves to the image processing object. The inner one returns that same object or
 * null, which hides the weight and the color but leaves the switch.
 */
const vignette: Row<Pipeline> = {
	kind: "section",
	title: "Vignette",
	when: ({ imageProcessingEnabled }) => imageProcessingEnabled,
	rows: [
		on(
			({ imageProcessing }) => imageProcessing,
			[
				{ kind: "switch", label: "Enabled", property: "vignetteEnabled" },
				on(
					(processing: ImageProcessing) => (processing.vignetteEnabled ? processing : null),
					[
						{ kind: "number", label: "Weight", property: "vignetteWeight", step: 0.01, min: 0 },
						{ kind: "color", label: "Color", property: "vignetteColor" },
					],
				),
			],
		),
	],
};

/**
 * Follows the pattern of sharpen: the flag on the pipeline shows or hides the rows, and these edit
 * the stage's own object.
 */
const chromaticAberration: Row<Pipeline> = {
	kind: "section",
	title: "Chromatic Aberration",
	rows: [
		{ kind: "switch", label: "Enabled", property: "chromaticAberrationEnabled" },
		on(
			(pipeline) => (pipeline.chromaticAberrationEnabled ? pipeline.chromaticAberration : null),
			[
				{ kind: "number", label: "Aberration Amount", property: "aberrationAmount", step: 0.01, min: 0 },
				{ kind: "number", label: "Radial Intensity", property: "radialIntensity", step: 0.01, min: 0 },
				{ kind: "vector", label: "Direction", property: "direction" },
				{ kind: "vector", label: "Center", property: "centerPosition" },
			],
		),
	],
};

/**
 * Goes by the layer object alone, where the stages above ask their flag: the rows show as soon as
 * there is a glow layer.
 */
const glowLayer: Row<Pipeline> = {
	kind: "section",
	title: "Glow Layer",
	rows: [
		{ kind: "switch", label: "Enabled", property: "glowLayerEnabled" },
		on(
			({ glowLayer }) => glowLayer,
			[
				{ kind: "number", label: "Intensity", property: "intensity", step: 0.01, min: 0 },
				{ kind: "number", label: "Blur Kernel Size", property: "blurKernelSize", step: 1, min: 0, max: 512 },
			],
		),
	],
};

/**
 * The FXAA switch goes through effectRows together with "Enabled", so it too is hidden until the
 * pipeline exists. The stages are kept apart in effectSections because they are whole sections,
 * not rows inside the first one.
 */
export const defaultPipelineSections: Row<Scene>[] = [
	{
		kind: "section",
		title: "Rendering Pipeline",
		rows: [effectRows(defaultPipeline, [{ kind: "switch", label: "FXAA Enabled", property: "fxaaEnabled" }])],
	},
	effectSections(defaultPipeline, [
		imageProcessing,
		colorGrading,
		colorCurves,
		bloom,
		sharpen,
		grain,
		depthOfField,
		vignette,
		chromaticAberration,
		glowLayer,
	]),
];
