import type { CinematicTrack } from "korvale-editor-tools";
import { getDefaultRenderingPipeline } from "../../../tools/rendering/default-pipeline.ts";
import { getVLSPostProcess } from "../../../tools/rendering/light-scattering.ts";

/** What a track animates in the edited scene. Effects are switched off and on: it is the one that is there now. */
export const findTarget = ({ node, defaultRenderingPipeline, volumetricLightScattering }: CinematicTrack): object | null =>
	(defaultRenderingPipeline ? getDefaultRenderingPipeline() : volumetricLightScattering ? getVLSPostProcess() : node) ?? null;
