import { Animation, type AnimationKey, EasingFunction } from "korvale";
import { isCinematicKeyCut } from "./keys.ts";
import type { CinematicValue, CinematicValueKey } from "./types.ts";

/** Interpolates between two keys without tangents, as if both tangents were flat. */
class FlatTangents extends EasingFunction {
	override ease(gradient: number): number {
		return gradient * gradient * (3 - 2 * gradient);
	}
}

const flatTangents = new FlatTangents();

const toAnimationKey = ({ frame, value, inTangent, outTangent }: CinematicValue): AnimationKey => ({ frame, value, inTangent, outTangent });

/** The engine's keys share their values with the cinematic's keys. They are sorted, because a key can be dragged past another one. */
export const toAnimationKeys = (keys: readonly CinematicValueKey[]): AnimationKey[] =>
	keys
		.flatMap((key) => (isCinematicKeyCut(key) ? [toAnimationKey(key.key1), toAnimationKey(key.key2)] : [toAnimationKey(key)]))
		.sort((a, b) => a.frame - b.frame);

export function createTrackAnimation(path: string, type: number, keys: readonly CinematicValueKey[]): Animation {
	const animation = new Animation(path, path, 60, type, Animation.ANIMATIONLOOPMODE_CYCLE);
	animation.setKeys(toAnimationKeys(keys));
	animation.setEasingFunction(flatTangents);
	return animation;
}
