import type { PlainRecord } from "../misc/plainRecord.ts";
import type { AnimationKey } from "./animation.ts";

// Copies of a figure move alike. If each of them had its own keys in the file of a game, no browser could read that of a crowd.

const listAnimations = ({ animationGroups }: PlainRecord): PlainRecord[] =>
	(animationGroups ?? []).flatMap((group: PlainRecord) => (group?.targetedAnimations ?? []).map(({ animation }: PlainRecord) => animation));

/** In the record of a scene, replaces keys that an earlier animation has, too, by that one's position in the order of the groups. */
export function ShareAnimationKeys(record: PlainRecord): void {
	const known = new Map<string, [keys: AnimationKey[], position: number][]>();
	for (const [position, animation] of listAnimations(record).entries()) {
		const keys: AnimationKey[] = animation.keys;
		const likeness = [0, keys.length >> 1, keys.length - 1].map((index) => keys[index]?.value).join();
		const alike = known.get(likeness) ?? [];
		known.set(likeness, alike);
		const same = alike.find(([others]) => isSameMovement(keys, others));
		if (same) {
			animation.keys = same[1];
		} else {
			alike.push([keys, position]);
		}
	}
}

/** The reverse. */
export function restoreSharedKeys(record: PlainRecord): void {
	const animations = listAnimations(record);
	for (const animation of animations) {
		if (typeof animation?.keys === "number") {
			animation.keys = animations[animation.keys]?.keys;
		}
	}
}

const isSameMovement = (a: AnimationKey[], b: AnimationKey[]): boolean =>
	a.length === b.length &&
	a.every(({ frame, value, inTangent, outTangent, interpolation }, index) => {
		const other = b[index]!;
		return (
			frame === other.frame &&
			interpolation === other.interpolation &&
			isSameValue(value, other.value) &&
			isSameValue(inTangent, other.inTangent) &&
			isSameValue(outTangent, other.outTangent)
		);
	});

/** As files have them: numbers, or lists of numbers. */
const isSameValue = (a: unknown, b: unknown): boolean =>
	a === b || (Array.isArray(a) && Array.isArray(b) && a.length === b.length && a.every((part, index) => part === b[index]));
