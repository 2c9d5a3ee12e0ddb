import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import type { PictureNumbers } from "../../frame/pictureNumbers.ts";
import type { EffectDrawing } from "../effectDrawing.ts";
import type { EffectView } from "../effectView.ts";
import { DepthOfFieldStage } from "./depthOfField.ts";
import { Finish } from "./finish.ts";
import { ImageProcessingStage } from "./imageProcessing.ts";
import { SmoothEdges } from "./smoothEdges.ts";

/** Most stages need the image processing, which brings their light together and gives shades. */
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
export class DefaultPipelineDrawing implements EffectDrawing<DefaultRenderingPipeline> {
	private readonly depthOfField = new DepthOfFieldStage();
	private readonly imageProcessing = new ImageProcessingStage();
	private readonly smoothEdges = new SmoothEdges();
	private readonly finish = new Finish();

	describe({ imageProcessing }: DefaultRenderingPipeline, numbers: PictureNumbers): void {
		const table = imageProcessing?.colorGradingTexture;
		// A table of colours may arrive later than its effect.
		numbers.add(table?.internalTexture?.version ?? -1);
		numbers.add(table?.level ?? 0);
	}

	countPoints({ samples }: DefaultRenderingPipeline): number {
		return samples;
	}

	isMoving({ grainEnabled, grain }: DefaultRenderingPipeline): boolean {
		return grainEnabled && grain.animated && grain.intensity !== 0;
	}

	/** Only when each point is read once, by the image processing: means of shades are others than means of light. */
	takesShades(pipeline: DefaultRenderingPipeline): boolean {
		const { depthOfFieldEnabled, bloomEnabled, chromaticAberrationEnabled } = pipeline;
		return isProcessed(pipeline) && !depthOfFieldEnabled && !bloomEnabled && !chromaticAberrationEnabled;
	}

	draw(pipeline: DefaultRenderingPipeline, view: EffectView): void {
		if (pipeline.depthOfFieldEnabled) {
			this.depthOfField.draw(pipeline, view);
		}
		const isFinished = pipeline.sharpenEnabled || pipeline.grainEnabled;
		const needsShades = pipeline.fxaaEnabled || isFinished;
		const end = view.mayShow ? "screen" : "light";
		if (isProcessed(pipeline)) {
			this.imageProcessing.draw(pipeline, view, needsShades ? "shades" : end);
		}
		if (pipeline.fxaaEnabled) {
			this.smoothEdges.draw(view, isFinished ? "shades" : end);
		}
		if (isFinished) {
			this.finish.draw(pipeline, view, end);
		}
	}

	dispose(): void {
		for (const stage of [this.depthOfField, this.imageProcessing, this.smoothEdges, this.finish]) {
			stage.dispose();
		}
	}
}
