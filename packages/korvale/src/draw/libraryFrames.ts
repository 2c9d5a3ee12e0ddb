import type { WebGPURenderer } from "three/webgpu";

/** The library's clock, as far as it is needed here. */
interface Inside {
	_animation: { setContext(context: Pick<Window, "requestAnimationFrame" | "cancelAnimationFrame">): void };
	_nodes: { nodeFrame: { frameId: number } };
}

/**
 * To count its frames, the library asks the browser for one after the other without end, and so keeps pages busy that
 * draw nothing. Gives a function that counts one. Nothing that we draw asks the library how late it is.
 */
export function takeOverFrames(renderer: WebGPURenderer): () => void {
	const { info } = renderer;
	const { _animation: animation, _nodes: nodes } = renderer as unknown as Inside;
	animation.setContext({ requestAnimationFrame: () => 1, cancelAnimationFrame: () => {} });
	return () => {
		info.reset();
		(info as { frame: number }).frame = ++nodes.nodeFrame.frameId; // read-only for others than its clock
	};
}
