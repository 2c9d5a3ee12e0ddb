import type { WebGPURenderer } from "three/webgpu";

/** The library's clock, as far as it is needed here. */
interface Inside {
	_animation: { setContext(context: Pick<Window, "requestAnimationFrame" | "cancelAnimationFrame">): void };
}

/**
 * To count its frames, the library asks the browser for one after the other without end, and so keeps pages busy that
 * draw nothing. Gives a function that lets it count one.
 */
export function takeOverFrames(renderer: WebGPURenderer): () => void {
	let count = () => {};
	(renderer as unknown as Inside)._animation.setContext({
		requestAnimationFrame: (next) => {
			count = () => next(performance.now());
			return 1;
		},
		cancelAnimationFrame: () => {},
	});
	return () => count();
}
