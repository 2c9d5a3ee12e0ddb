import type { Animatable } from "./animatable.ts";
import type { RunningAnimation } from "./runningAnimation.ts";
import { kindOf } from "./valueTypes.ts";

interface Share {
	running: RunningAnimation;
	values: unknown[];
	weights: number[];
}

/** Collects the values of weighted animations for one property in one frame, and sets the mean. */
export class Mixer {
	private _targets = new Map<object, Map<string, Share>>();

	add(running: RunningAnimation, value: unknown, weight: number): void {
		const properties = this._targets.get(running.target) ?? new Map<string, Share>();
		this._targets.set(running.target, properties);
		const share = properties.get(running.animation.targetProperty) ?? { running, values: [], weights: [] };
		properties.set(running.animation.targetProperty, share);
		share.values.push(value);
		share.weights.push(weight);
	}

	/**
	 * If the sum of the weights is below 1, the rest is what an animation without a weight has written in this frame, or else the
	 * value from before the animations.
	 */
	write(playing: readonly Animatable[] = []): void {
		const unweighted = new Map<string, Set<object>>();
		const isWritten = ({ animation: { targetProperty: property }, target }: RunningAnimation) => {
			if (!unweighted.has(property)) {
				const writing = playing.filter((other) => other.isUnweighted && !other.isPaused && other.writes(property));
				unweighted.set(property, new Set(writing.map(({ target }) => target)));
			}
			return unweighted.get(property)!.has(target);
		};
		for (const properties of this._targets.values()) {
			for (const { running, values, weights } of properties.values()) {
				const sum = weights.reduce((sum, weight) => sum + weight, 0);
				const rest = sum < 1 && isWritten(running) ? running.copy(running.readValue()) : running.original;
				if (sum < 1 && rest !== null && rest !== undefined) {
					values.push(rest);
					weights.push(1 - sum);
				}
				const total = Math.max(1, sum);
				running.writeValue(
					kindOf(running.animation.dataType).combine(
						values,
						weights.map((weight) => weight / total),
					),
				);
			}
		}
		this._targets.clear();
	}
}
