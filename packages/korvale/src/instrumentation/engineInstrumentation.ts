import type { Engine } from "../engine/index.ts";
import { PerfCounter } from "./perfCounter.ts";

/** Times what the GPU does, in nanoseconds, where it can be asked. */
export class EngineInstrumentation {
	/** Missing until the GPU has reported a time. */
	gpuFrameTimeCounter?: PerfCounter;

	private readonly _engine: () => Engine;
	private _captureGPUFrameTime = false;
	private readonly _readTime = () => {
		const { renderer } = this._engine();
		if (!renderer || !this._captureGPUFrameTime) {
			return;
		}
		// Asked again each frame: the renderer may have been created after it was requested.
		renderer.measureGpuTime ||= true;
		const time = renderer.gpuFrameTime;
		if (time) {
			this.gpuFrameTimeCounter ??= new PerfCounter();
			this.gpuFrameTimeCounter.add(time);
		}
	};

	constructor(engine: Engine) {
		this._engine = () => engine;
		engine.onEndFrameObservable.add(this._readTime);
	}

	get captureGPUFrameTime(): boolean {
		return this._captureGPUFrameTime;
	}

	set captureGPUFrameTime(value: boolean) {
		this._captureGPUFrameTime = value;
		const { renderer } = this._engine();
		if (renderer && !value) {
			renderer.measureGpuTime = false;
		}
	}

	dispose(): void {
		this.captureGPUFrameTime = false;
		this._engine().onEndFrameObservable.remove(this._readTime);
	}
}
