import { type DefaultRenderingPipeline, ImageProcessing } from "../../../postProcesses/index.ts";
import type { PictureNumbers } from "../../frame/pictureNumbers.ts";
import type { EffectDrawing } from "../effectDrawing.ts";
import type { EffectView } from "../effectView.ts";
import { ChromaticAberrationStage } from "./chromaticAberration.ts";
import { DepthOfFieldStage } from "./depthOfField.ts";
import { Finish } from "./finish.ts";
import { Glow } from "./glow.ts";
import { ImageProcessingStage } from "./imageProcessing.ts";
import { SmoothEdges } from "./smoothEdges.ts";

const unprocessed = new ImageProcessing();

/** The stages in their order: each changes the colour of the view. */
export class DefaultPipelineDrawing implements EffectDrawing<DefaultRenderingPipeline> {
	private readonly depthOfField = new DepthOfFieldStage();
	private readonly glow = new Glow();
	private readonly chromaticAberration = new ChromaticAberrationStage();
	private readonly imageProcessing = new ImageProcessingStage();
	private readonly smoothEdges = new SmoothEdges();
	private readonly finish = new Finish();

	describe({ imageProcessing }: DefaultRenderingPipeline, numbers: PictureNumbers): void {
		// A table of colours may arrive later than its effect.
		numbers.add(imageProcessing?.colorGradingTexture?.internalTexture?.version ?? -1);
	}

	isMoving({ grainEnabled, grain }: DefaultRenderingPipeline): boolean {
		return grainEnabled && grain.animated && grain.intensity !== 0;
	}

	draw(pipeline: DefaultRenderingPipeline, view: EffectView): void {
		if (pipeline.depthOfFieldEnabled) {
			this.depthOfField.draw(pipeline, view);
		}
		if (pipeline.bloomEnabled) {
			this.glow.drawBloom(pipeline, view);
		}
		if (pipeline.glowLayer) {
			this.glow.drawGlowLayer(pipeline.glowLayer, view);
		}
		if (pipeline.chromaticAberrationEnabled) {
			this.chromaticAberration.draw(pipeline, view);
		}
		const isFinished = pipeline.sharpenEnabled || pipeline.grainEnabled;
		const needsShades = pipeline.fxaaEnabled || isFinished;
		if (pipeline.imageProcessing || needsShades) {
			this.imageProcessing.draw(pipeline.imageProcessing ?? unprocessed, view, needsShades);
		}
		if (pipeline.fxaaEnabled) {
			this.smoothEdges.draw(view, !isFinished);
		}
		if (isFinished) {
			this.finish.draw(pipeline, view);
		}
	}

	dispose(): void {
		const { depthOfField, glow, chromaticAberration, imageProcessing, smoothEdges, finish } = this;
		for (const stage of [depthOfField, glow, chromaticAberration, imageProcessing, smoothEdges, finish]) {
			stage.dispose();
		}
	}
}
