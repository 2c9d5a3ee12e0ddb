import type { WebGPURenderer } from "three/webgpu";
import { internalsOf, type WebGLSide } from "./internals.ts";

/** How often the GPU has freed something. Until the next time, cached handles of the rest stay valid. */
export interface Disposals {
	count: number;
}

const known = new WeakMap<WebGLSide, Disposals>();

export function countDisposals(renderer: WebGPURenderer): void {
	const { backend: side } = internalsOf(renderer);
	const { delete: giveUp } = side;
	const losses = { count: 0 };
	known.set(side, losses);
	side.delete = (object) => {
		losses.count++;
		giveUp.call(side, object);
	};
}

export const disposalsOf = (side: WebGLSide): Disposals => known.get(side)!; // counted from the start
