/*
 * Describes how the default rendering pipeline is saved and loaded, as a table that
 * `serializeEffect` and `applyEffectRecord` go through from top to bottom. The order matters for
 * reading too: `imageProcessingEnabled` has to come before `exposure` and the other values of that
 * stage, which are skipped while it is off.
 */
import { DefaultRenderingPipeline } from "korvale";
import { type EffectField, type EffectKind, sameNames } from "./effect-kind.ts";

/**
 * For keys that are named like the property within a stage: `within("imageProcessing",
 * "exposure")` gives the key `exposure` with the path `imageProcessing.exposure`. The stage isn't
 * part of the key, so a name can be used for one stage only.
 */
const within = (stage: string, ...keys: string[]): EffectField[] => keys.map((key) => ({ key, property: `${stage}.${key}` }));

/**
 * Gives 16 fields, four values for each of four bands. "midtones" and "Hue" become the key
 * `midtonesHue` with the path `imageProcessing.colorCurves.midtonesHue` and the fallback 30; the
 * other three values of a band fall back to 0.
 */
const curves = ["global", "highlights", "midtones", "shadows"].flatMap((band): EffectField[] =>
	["Hue", "Density", "Exposure", "Saturation"].map((value) => ({
		key: band + value,
		property: `imageProcessing.colorCurves.${band}${value}`,
		fallback: value === "Hue" ? 30 : 0,
	})),
);

export const defaultPipelineKind: EffectKind<DefaultRenderingPipeline> = {
	key: "defaultRenderingPipeline",
	className: "DefaultRenderingPipeline",
	make(scene, camera) {
		const pipeline = new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, [camera]);
		// Stays 1 whatever a record says, because `samples` is only written.
		pipeline.samples = 1;
		// These three have no fallback in the table, so a record without them leaves the pipeline
		// with these numbers.
		Object.assign(pipeline.depthOfField, { lensSize: 512, fStop: 0.25, focusDistance: 55000 });
		return pipeline;
	},
	fields: [
		{ key: "samples", isOnlyWritten: true },
		...sameNames("fxaaEnabled", "imageProcessingEnabled"),
		...within("imageProcessing", "exposure", "contrast", "fromLinearSpace", "toneMappingEnabled", "toneMappingType"),
		...within("imageProcessing", "ditheringEnabled", "ditheringIntensity"),
		...sameNames("bloomEnabled", "bloomThreshold", "bloomWeight", "bloomScale", "bloomKernel"),
		{ key: "sharpenEnabled" },
		{ key: "sharpenEdgeAmount", property: "sharpen.edgeAmount" },
		{ key: "sharpenColorAmount", property: "sharpen.colorAmount" },
		{ key: "grainEnabled" },
		{ key: "grainIntensity", property: "grain.intensity" },
		{ key: "grainAnimated", property: "grain.animated" },
		...sameNames("depthOfFieldEnabled", "depthOfFieldBlurLevel"),
		...within("depthOfField", "lensSize", "fStop", "focusDistance", "focalLength"),
		{ key: "vignetteEnabled", property: "imageProcessing.vignetteEnabled", fallback: false },
		{ key: "vignetteColor", property: "imageProcessing.vignetteColor", fallback: [0, 0, 0, 1] },
		{ key: "vignetteWeight", property: "imageProcessing.vignetteWeight", fallback: 0.3 },
		{ key: "chromaticAberrationEnabled", fallback: false },
		{ key: "aberrationAmount", property: "chromaticAberration.aberrationAmount", fallback: 10 },
		{ key: "radialIntensity", property: "chromaticAberration.radialIntensity", fallback: 1 },
		{ key: "direction", property: "chromaticAberration.direction", fallback: [0, 0] },
		{ key: "centerPosition", property: "chromaticAberration.centerPosition", fallback: [0, 0] },
		{ key: "glowLayerEnabled", fallback: false },
		{ key: "glowLayerIntensity", property: "glowLayer.intensity", fallback: 1 },
		{ key: "glowLayerBlurKernelSize", property: "glowLayer.blurKernelSize", fallback: 32 },
		{ key: "colorGradingEnabled", property: "imageProcessing.colorGradingEnabled", fallback: false },
		{ key: "colorGradingTexture", property: "imageProcessing.colorGradingTexture", isTexture: true },
		{ key: "colorGradingWithGreenDepth", property: "imageProcessing.colorGradingWithGreenDepth", fallback: true },
		{ key: "colorCurvesEnabled", property: "imageProcessing.colorCurvesEnabled", fallback: false },
		...curves,
	],
};
