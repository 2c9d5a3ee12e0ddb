import type { Stage } from "../frame/picture.ts";
import { DefaultPipelineDrawing } from "./defaultPipeline/defaultPipelineDrawing.ts";
import type { EffectDrawing } from "./effectDrawing.ts";

/** By class name of the effect. */
export const effectKinds: Record<string, (stage: Stage) => EffectDrawing<never>> = {
	DefaultRenderingPipeline: () => new DefaultPipelineDrawing(),
};
