import { Animatable, type AnimatableOptions } from "./animatable.ts";
import type { Animation } from "./animation.ts";
import { Mixer } from "./mixer.ts";

/** The animations of one scene, which its frames move on. */
export class AnimationPlayer {
	/** In the order in which they began. */
	readonly running: Animatable[] = [];
	private readonly _mixer = new Mixer();

	begin(target: object, animations: Animation[], options: AnimatableOptions): Animatable {
		const animatable = new Animatable(target, animations, options, (ended) => {
			const index = this.running.indexOf(ended);
			if (index >= 0) {
				this.running.splice(index, 1);
			}
		});
		this.running.push(animatable);
		return animatable;
	}

	stop(target: object): void {
		if (this.running.length === 0) {
			return;
		}
		for (const animatable of this.running.filter((animatable) => animatable.target === target)) {
			animatable.stop();
		}
	}

	stopAll(): void {
		for (const animatable of this.running.slice()) {
			animatable.stop();
		}
	}

	advance(milliseconds: number): void {
		if (this.running.length === 0) {
			return;
		}
		// What a callback begins now starts with the next frame.
		const ended = this.running.slice().filter((animatable) => animatable.advance(milliseconds, this._mixer));
		this._mixer.write();
		for (const animatable of ended) {
			animatable.stop();
		}
	}
}
