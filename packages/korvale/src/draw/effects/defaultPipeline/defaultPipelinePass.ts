import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import type { ViewSnapshot } from "../../frame/viewSnapshot.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { DepthOfFieldStage } from "./depthOfField.ts";
import { Finish } from "./finish.ts";
import { FxaaPass } from "./fxaaPass.ts";
import { ImageProcessingStage } from "./imageProcessing.ts";

/** Most stages need the image processing, which adds their light and gives sRGB values. */
function isProcessed(pipeline: DefaultRenderingPipeline): boolean {
	const { imageProcessingEnabled, bloomEnabled, glowLayerEnabled, chromaticAberrationEnabled } = pipeline;
	const { fxaaEnabled, sharpenEnabled, grainEnabled } = pipeline;
	return (
		imageProcessingEnabled ||
		bloomEnabled ||
		glowLayerEnabled ||
		chromaticAberrationEnabled ||
		fxaaEnabled ||
		sharpenEnabled ||
		grainEnabled
	);
}

/** The stages in their order: each changes the colour of the view. */
export class DefaultPipelinePass implements EffectPass<DefaultRenderingPipeline> {
	private readonly depthOfField = new DepthOfFieldStage();
	private readonly imageProcessing = new ImageProcessingStage();
	private readonly fxaa = new FxaaPass();
	private readonly finish = new Finish();

	describe({ imageProcessing }: DefaultRenderingPipeline, snapshot: ViewSnapshot): void {
		const table = imageProcessing?.colorGradingTexture;
		// A lookup table may arrive later than its effect.
		snapshot.add(table?.internalTexture?.version ?? -1);
		snapshot.add(table?.level ?? 0);
	}

	countSamples({ samples }: DefaultRenderingPipeline): number {
		return samples;
	}

	isMoving({ grainEnabled, grain }: DefaultRenderingPipeline): boolean {
		return grainEnabled && grain.animated && grain.intensity !== 0;
	}

	/** Only when each pixel is read once, by the image processing: averages of sRGB values are others than those of linear ones. */
	acceptsSrgb(pipeline: DefaultRenderingPipeline): boolean {
		const { depthOfFieldEnabled, bloomEnabled, chromaticAberrationEnabled } = pipeline;
		return isProcessed(pipeline) && !depthOfFieldEnabled && !bloomEnabled && !chromaticAberrationEnabled;
	}

	draw(pipeline: DefaultRenderingPipeline, composer: EffectComposer): void {
		if (pipeline.depthOfFieldEnabled) {
			this.depthOfField.draw(pipeline, composer);
		}
		const isFinished = pipeline.sharpenEnabled || pipeline.grainEnabled;
		const needsSrgb = pipeline.fxaaEnabled || isFinished;
		const end = composer.mayShow ? "screen" : "linear";
		if (isProcessed(pipeline)) {
			this.imageProcessing.draw(pipeline, composer, needsSrgb ? "srgb" : end);
		}
		if (pipeline.fxaaEnabled) {
			this.fxaa.draw(composer, isFinished ? "srgb" : end);
		}
		if (isFinished) {
			this.finish.draw(pipeline, composer, end);
		}
	}

	dispose(): void {
		for (const stage of [this.depthOfField, this.imageProcessing, this.fxaa, this.finish]) {
			stage.dispose();
		}
	}
}
