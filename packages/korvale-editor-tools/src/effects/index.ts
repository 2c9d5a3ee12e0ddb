import type { Camera, PlainRecord, Scene } from "korvale";
import { defaultPipelineKind } from "./default-pipeline.ts";
import { type EffectKind, parseEffect } from "./effect-kind.ts";
import { iblShadowsKind } from "./ibl-shadows.ts";
import { lightScatteringKind } from "./light-scattering.ts";
import { motionBlurKind } from "./motion-blur.ts";
import { ssaoKind } from "./ssao.ts";
import { ssrKind } from "./ssr.ts";
import { taaKind } from "./taa.ts";

export * from "./default-pipeline.ts";
export * from "./effect-kind.ts";
export * from "./hdr-texture-type.ts";
export * from "./ibl-shadows.ts";
export * from "./light-scattering.ts";
export * from "./motion-blur.ts";
export * from "./order.ts";
export * from "./ssao.ts";
export * from "./ssr.ts";
export * from "./taa.ts";

/** In the order in which a camera's entry contains their records. */
export const effectKinds: readonly EffectKind[] = [
	ssaoKind,
	lightScatteringKind,
	ssrKind,
	motionBlurKind,
	defaultPipelineKind,
	taaKind,
	iblShadowsKind,
];

/** Creates the effects in a camera's entry of a scene file. An effect with a damaged record is left out and reported to `onFailure`. */
export function buildCameraEffects(
	scene: Scene,
	camera: Camera,
	entry: PlainRecord,
	rootUrl: string,
	onFailure: (kind: EffectKind, error: unknown) => void,
): void {
	for (const kind of effectKinds) {
		if (entry[kind.key]) {
			try {
				const effect = parseEffect(kind, scene, camera, entry[kind.key], rootUrl);
				const loss = kind.findLoss?.(effect, entry[kind.key]);
				if (loss) {
					onFailure(kind, loss);
				}
			} catch (error) {
				onFailure(kind, error);
			}
		}
	}
}
