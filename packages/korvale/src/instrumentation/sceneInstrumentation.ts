/*
 * Receives the time of each stage from the scene and adds it to that stage's counter if its flag
 * is set. The end of a frame also yields two values that aren't stages: the gap since the previous
 * frame and the number of draw calls, which has no flag. Listening starts in the constructor and
 * lasts until `dispose`; the counters keep their values afterwards.
 */
import type { FrameStage, Scene } from "../scene/index.ts";
import { PerfCounter } from "./perfCounter.ts";

/** Times the parts of a scene's frames, in milliseconds. Only what is switched on is measured. */
export class SceneInstrumentation {
	captureActiveMeshesEvaluationTime = false;
	captureRenderTargetsRenderTime = false;
	captureFrameTime = false;
	captureRenderTime = false;
	captureInterFrameTime = false;
	captureParticlesRenderTime = false;
	capturePhysicsTime = false;
	captureAnimationsTime = false;

	readonly activeMeshesEvaluationTimeCounter = new PerfCounter();
	readonly renderTargetsRenderTimeCounter = new PerfCounter();
	readonly frameTimeCounter = new PerfCounter();
	readonly renderTimeCounter = new PerfCounter();
	readonly interFrameTimeCounter = new PerfCounter();
	readonly particlesRenderTimeCounter = new PerfCounter();
	readonly physicsTimeCounter = new PerfCounter();
	readonly animationsTimeCounter = new PerfCounter();
	readonly drawCallsCounter = new PerfCounter();

	private _lastFrameEnd = 0;
	private readonly _stopListening: () => void;

	constructor(scene: Scene) {
		// Functions, so that a flag is read whenever its stage is reported and can be switched at
		// any time.
		const stages: Record<FrameStage, () => PerfCounter | false> = {
			animations: () => this.captureAnimationsTime && this.animationsTimeCounter,
			physics: () => this.capturePhysicsTime && this.physicsTimeCounter,
			particles: () => this.captureParticlesRenderTime && this.particlesRenderTimeCounter,
			activeMeshes: () => this.captureActiveMeshesEvaluationTime && this.activeMeshesEvaluationTimeCounter,
			render: () => this.captureRenderTime && this.renderTimeCounter,
			renderTargets: () => this.captureRenderTargetsRenderTime && this.renderTargetsRenderTimeCounter,
			frame: () => this.captureFrameTime && this.frameTimeCounter,
		};
		this._stopListening = scene.listenToStages((stage, milliseconds) => {
			const counter = stages[stage]();
			if (counter) {
				counter.add(milliseconds);
			}
			if (stage === "frame") {
				this._endFrame(scene, milliseconds);
			}
		});
	}

	private _endFrame(scene: Scene, frameTime: number): void {
		const now = performance.now();
		if (this.captureInterFrameTime && this._lastFrameEnd > 0) {
			// The frame began at `now - frameTime`. With the last end at 100, now 120 and a frame
			// time of 15, the gap is 5.
			this.interFrameTimeCounter.add(Math.max(0, now - frameTime - this._lastFrameEnd));
		}
		// Also kept while gaps aren't captured; otherwise, the first one after switching on would
		// span all frames in between.
		this._lastFrameEnd = now;
		this.drawCallsCounter.add(scene.getEngine().renderer?.drawCalls ?? 0);
	}

	dispose(): void {
		this._stopListening();
	}
}
