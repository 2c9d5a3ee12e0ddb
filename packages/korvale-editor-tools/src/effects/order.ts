import { type CameraEffect, type Scene, WarnOnce } from "korvale";

/** Each effect is applied to the result of those before it. */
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

/** Unknown effects come last, because no other effect can rely on them. */
function getEffectIndex(effect: CameraEffect): number {
	const name = effect.getClassName();
	const index = classNames.indexOf(name);
	if (index < 0) {
		WarnOnce(`The camera effect "${name}" has no defined position in the order, and is applied last.`);
		return classNames.length;
	}
	return index;
}

/** From now on, the effects of each camera stay in this order, whichever is enabled first. */
export function keepRenderingPipelinesOrdered(scene: Scene): void {
	scene.onBeforeRenderObservable.add(() => {
		for (const { postProcesses } of scene.cameras) {
			if (postProcesses.some((effect, index) => index > 0 && getEffectIndex(postProcesses[index - 1]!) > getEffectIndex(effect))) {
				postProcesses.sort((a, b) => getEffectIndex(a) - getEffectIndex(b));
			}
		}
	});
}
