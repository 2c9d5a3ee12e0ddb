import type { Tween } from "./tween.ts";

/** The running tweens of each object. An object without any has no entry. */
export const tweensMap = new Map<object, Tween[]>();

export function registerTarget(target: object): void {
	if (!tweensMap.has(target)) {
		tweensMap.set(target, []);
	}
}

export function registerTween(target: object, tween: Tween): void {
	tweensMap.get(target)?.push(tween);
}

export function checkTargetTweens(target: object): void {
	if (tweensMap.get(target)?.length === 0) {
		tweensMap.delete(target);
	}
}

/** Forgets the tween once it has ended. */
export function registerTweenEnded(target: object, tween: Tween): void {
	void tween.promise.then(() => {
		const tweens = tweensMap.get(target);
		const index = tweens?.indexOf(tween) ?? -1;
		if (index !== -1) {
			tweens!.splice(index, 1);
		}
		checkTargetTweens(target);
	});
}
