import type { DefaultRenderingPipeline } from "../../../postProcesses/index.ts";
import type { EffectDrawing } from "../effectDrawing.ts";
import type { EffectView } from "../effectView.ts";
import { SmoothEdges } from "./smoothEdges.ts";

/** The stages in their order: each changes the colour of the view. */
export class DefaultPipelineDrawing implements EffectDrawing<DefaultRenderingPipeline> {
	private readonly smoothEdges = new SmoothEdges();

	draw(pipeline: DefaultRenderingPipeline, view: EffectView): void {
		if (pipeline.fxaaEnabled) {
			this.smoothEdges.draw(view);
		}
	}

	dispose(): void {
		this.smoothEdges.dispose();
	}
}
