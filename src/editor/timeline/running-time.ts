import { Animation, type Scene } from "korvale";
import { framesPerSecond } from "./frames.ts";

/**
 * The time of a timeline during playback: a number animated by the engine in parallel with what is played, so that both stay in
 * sync. It stays at the last frame until it is stopped.
 */
export class RunningTime {
	/** Written by the animation. */
	_animatedCurrentTime = 0;
	private readonly _animation = new Animation(
		"editor-currentTime",
		"_animatedCurrentTime",
		framesPerSecond,
		Animation.ANIMATIONTYPE_FLOAT,
		Animation.ANIMATIONLOOPMODE_CYCLE,
	);
	private _stop: (() => void) | null = null;

	/** `show` is called in each frame of the engine in which the time has changed. */
	start(scene: Scene, from: number, to: number, show: (frame: number) => void): void {
		this.stop();
		this._animatedCurrentTime = from;
		this._animation.setKeys([from, to].map((frame) => ({ frame, value: frame })));
		const running = scene.beginDirectAnimation(this, [this._animation], from, to);
		const engine = scene.getEngine();
		let shown = from;
		const follow = () => {
			if (this._animatedCurrentTime !== shown) {
				shown = this._animatedCurrentTime;
				show(shown);
			}
		};
		engine.runRenderLoop(follow);
		this._stop = () => {
			engine.stopRenderLoop(follow);
			running.stop();
		};
	}

	stop(): void {
		this._stop?.();
		this._stop = null;
	}
}
