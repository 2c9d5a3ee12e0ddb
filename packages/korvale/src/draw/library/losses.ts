import type { WebGPURenderer } from "three/webgpu";
import { insideOf, type WebGLSide } from "./inside.ts";

/** How often the graphics card has given up something that it held. Until the next time, what is known of the rest holds. */
export interface Losses {
	count: number;
}

const known = new WeakMap<WebGLSide, Losses>();

export function countLosses(renderer: WebGPURenderer): void {
	const { backend: side } = insideOf(renderer);
	const { delete: giveUp } = side;
	const losses = { count: 0 };
	known.set(side, losses);
	side.delete = (object) => {
		losses.count++;
		giveUp.call(side, object);
	};
}

export const lossesOf = (side: WebGLSide): Losses => known.get(side)!; // counted from the start
