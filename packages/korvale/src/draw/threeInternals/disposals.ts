import type { WebGPURenderer } from "three/webgpu";
import { internalsOf, type WebGLBackend } from "./internals.ts";

/** How often the GPU has freed something. Until the next time, cached handles of the rest stay valid. */
export interface Disposals {
	count: number;
}

const known = new WeakMap<WebGLBackend, Disposals>();

export function countDisposals(renderer: WebGPURenderer): void {
	const { backend } = internalsOf(renderer);
	const { delete: giveUp } = backend;
	const disposals = { count: 0 };
	known.set(backend, disposals);
	backend.delete = (object) => {
		disposals.count++;
		giveUp.call(backend, object);
	};
}

export const disposalsOf = (backend: WebGLBackend): Disposals => known.get(backend)!; // counted from the start
