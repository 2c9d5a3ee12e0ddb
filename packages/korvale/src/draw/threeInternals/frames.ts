import type { WebGPURenderer } from "three/webgpu";
import { internalsOf } from "./internals.ts";

/**
 * To count its frames, three.js asks the browser for one after the other without end, and so keeps pages busy that draw
 * nothing. Gives a function that counts one. Nothing that we draw asks three.js for the time.
 */
export function takeOverFrames(renderer: WebGPURenderer): () => void {
	const { info, _animation: animation, _nodes: nodes } = internalsOf(renderer);
	animation.setContext({ requestAnimationFrame: () => 1, cancelAnimationFrame: () => {} });
	return () => {
		info.reset();
		info.frame = ++nodes.nodeFrame.frameId;
	};
}
