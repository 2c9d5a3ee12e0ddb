import { Animatable, type AnimatableOptions } from "./animatable.ts";
import type { Animation } from "./animation.ts";
import { Mixer } from "./mixer.ts";
import type { DueEvent } from "./runningAnimation.ts";

/** The running animations of one scene, which are updated once per frame. */
export class AnimationPlayer {
	/** In the order in which they were started. */
	readonly running: Animatable[] = [];
	private readonly _mixer = new Mixer();

	begin(target: object, animations: Animation[], options: AnimatableOptions): Animatable {
		const animatable = new Animatable(target, animations, options, this);
		this.running.push(animatable);
		return animatable;
	}

	/** It has ended. */
	forget(animatable: Animatable): void {
		const index = this.running.indexOf(animatable);
		if (index >= 0) {
			this.running.splice(index, 1);
		}
	}

	stop(target: object): void {
		if (this.running.length === 0) {
			return;
		}
		for (const animatable of this.running.filter((animatable) => animatable.target === target)) {
			animatable.stop();
		}
	}

	stopAll(isSceneOver = false): void {
		for (const animatable of this.running.slice()) {
			animatable.stop(isSceneOver);
		}
	}

	advance(milliseconds: number): void {
		if (this.running.length === 0) {
			return;
		}
		// Animations that a callback starts now begin with the next frame.
		const due: DueEvent[] = [];
		const ended = this.running.slice().filter((animatable) => animatable.advance(milliseconds, this._mixer, due));
		this._mixer.write(this.running);
		for (const { event, frame } of due) {
			event.action(frame);
		}
		for (const animatable of ended) {
			animatable.stop();
		}
	}
}
