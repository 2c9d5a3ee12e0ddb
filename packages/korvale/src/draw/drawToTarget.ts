import { Color, type RenderTarget, type WebGPURenderer } from "three/webgpu";

/**
 * Draws into a target of its own, which is cleared first unless it `keeps` what it holds. Afterwards the renderer is as it
 * was, also when this fails: all that is drawn later would go to that target otherwise.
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
