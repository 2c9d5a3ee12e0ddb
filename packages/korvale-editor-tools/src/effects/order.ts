import type { CameraEffect, Scene } from "korvale";

/** What the later ones show, the earlier ones have already done. */
const classNames = [
	"IblShadowsRenderPipeline",
	"SSAO2RenderingPipeline",
	"VolumetricLightingRenderingPipeline",
	"VolumetricLightScatteringPostProcess",
	"SSRRenderingPipeline",
	"MotionBlurPostProcess",
	"DefaultRenderingPipeline",
	"TAARenderingPipeline",
];

const placeOf = (effect: CameraEffect) => classNames.indexOf(effect.getClassName());

/** From now on the effects of each camera stay in this order, whichever is switched on first. */
export function keepRenderingPipelinesOrdered(scene: Scene): void {
	scene.onBeforeRenderObservable.add(() => {
		for (const { postProcesses } of scene.cameras) {
			if (postProcesses.some((effect, index) => index > 0 && placeOf(postProcesses[index - 1]!) > placeOf(effect))) {
				postProcesses.sort((a, b) => placeOf(a) - placeOf(b));
			}
		}
	});
}
