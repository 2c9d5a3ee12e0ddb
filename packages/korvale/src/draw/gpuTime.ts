import type { WebGPURenderer } from "three/webgpu";
import { internalsOf } from "./threeInternals/internals.ts";

/** How long the GPU works on a frame. */
export class GpuTime {
	/** In nanoseconds. Null if it isn't being measured, or the GPU doesn't support that. */
	last: number | null = null;
	private isPending = false;

	constructor(private readonly renderer: WebGPURenderer) {}

	get isMeasured(): boolean {
		return internalsOf(this.renderer).backend.trackTimestamp;
	}

	set isMeasured(value: boolean) {
		internalsOf(this.renderer).backend.trackTimestamp = value;
		if (!value) {
			this.last = null;
		}
	}

	/** To be called when something has been drawn. The GPU answers some frames later. */
	read(): void {
		if (!this.isMeasured || this.isPending) {
			return;
		}
		this.isPending = true;
		this.renderer
			.resolveTimestampsAsync("render")
			.then((milliseconds) => {
				this.last = typeof milliseconds === "number" ? milliseconds * 1e6 : null;
			})
			.catch(() => {
				this.last = null;
			})
			.finally(() => {
				this.isPending = false;
			});
	}
}
