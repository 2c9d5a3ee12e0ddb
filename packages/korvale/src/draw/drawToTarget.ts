import { Color, type RenderTarget, type WebGPURenderer } from "three/webgpu";

/**
 * Draws into another target, which is cleared first unless `keeps` is set. Afterwards, even after an error, the renderer's state
 * is restored: otherwise everything else would be drawn into that target, too.
 */
export function drawToTarget(renderer: WebGPURenderer, target: RenderTarget, draw: () => void, { keeps = false } = {}): void {
	const previous = renderer.getRenderTarget();
	const { autoClear, autoClearColor } = renderer;
	const clearColor = renderer.getClearColor(new Color());
	const clearAlpha = renderer.getClearAlpha();
	renderer.autoClear = renderer.autoClearColor = !keeps;
	renderer.setClearColor(0, 0);
	renderer.setRenderTarget(target);
	try {
		draw();
	} finally {
		renderer.setRenderTarget(previous);
		renderer.setClearColor(clearColor, clearAlpha);
		Object.assign(renderer, { autoClear, autoClearColor });
	}
}
