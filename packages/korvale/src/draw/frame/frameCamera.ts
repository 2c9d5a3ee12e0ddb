import type { WebGPURenderer } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import type { DirtyRect } from "./dirtyRect.ts";

/**
 * Sets the viewport and scissor of a target of this size to the part that the camera fills, or to a dirty rect in it. The
 * camera's viewport counts from the bottom, three.js from the top.
 */
export function frameCamera(renderer: WebGPURenderer, { viewport }: Camera, width: number, height: number, dirtyRect?: DirtyRect): void {
	const [x, y] = [viewport.x * width, (1 - viewport.y - viewport.height) * height];
	const [partWidth, partHeight] = [viewport.width * width, viewport.height * height];
	const isWhole = viewport.width === 1 && viewport.height === 1;
	const target = renderer.getRenderTarget();
	if (target) {
		target.viewport.set(x, y, partWidth, partHeight);
		target.scissor.copy(target.viewport);
		target.scissorTest = !isWhole || dirtyRect !== undefined;
		dirtyRect?.cut(target.scissor, width, height);
	}
	renderer.setViewport(x, y, partWidth, partHeight);
	renderer.setScissor(x, y, partWidth, partHeight);
	if (renderer.getScissorTest() === isWhole) {
		renderer.setScissorTest(!isWhole);
	}
}
