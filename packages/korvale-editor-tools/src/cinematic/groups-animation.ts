import { Animation, type AnimationGroup, GetPropertyByPath, SetPropertyByPath } from "korvale";
import { getCinematicGroupLength } from "./keys.ts";
import { createTrackAnimation } from "./track-animation.ts";
import type { CinematicGroup, CinematicTrack } from "./types.ts";

/** How one track contributes to a property that animation groups change. */
interface Share {
	animation: Animation;
	group: AnimationGroup;
	keys: readonly CinematicGroup[];
	/** Null without weight keys: the group's value is then used as it is. */
	weight: Animation | null;
}

/** The frame of a group that is shown at a frame of the cinematic, during this key. */
function getShownFrame(key: CinematicGroup, frame: number): number {
	const { startFrame, endFrame, speed } = key;
	const length = Math.abs(endFrame - startFrame);
	const elapsed = frame - key.frame;
	const isAtEnd = elapsed >= getCinematicGroupLength(key);
	const gone = isAtEnd || length === 0 ? length : (elapsed * Math.abs(speed)) % length;
	return speed > 0 ? startFrame + gone : endFrame - gone;
}

const copy = (value: unknown): unknown => (value as { clone?(): unknown } | null | undefined)?.clone?.() ?? value;

/**
 * The values of one property in a cinematic while animation groups change it. They only depend on the frame, not on the frames
 * before. Between the groups, `pauses` provides the values.
 */
export class GroupsAnimation extends Animation {
	private readonly _shares: Share[] = [];
	/** The frames at which groups end, and the values that they leave. */
	private _ends: number[] = [];
	private readonly _left = new Map<number, unknown>();
	private _rest: unknown;
	/** The cinematic is playing. Scripts may then change the property while no group does. */
	isPlaying = false;
	/** To be added before the cinematic's own keys for the property, which take precedence while no group changes it. */
	readonly pauses = new PausesAnimation(this);

	constructor(
		private readonly _target: object,
		path: string,
		type: number,
	) {
		super(path, path, 60, type);
		this.takeRest();
	}

	/** Stores the property's value for the time before the first group. */
	takeRest(): void {
		this._rest = copy(GetPropertyByPath(this._target, this.targetProperty));
		this._left.clear();
		this.pauses.writtenEnd = undefined;
	}

	add(animation: Animation, { animationGroup, animationGroups = [], animationGroupWeight = [] }: CinematicTrack): void {
		const weight =
			animationGroupWeight.length > 0 ? createTrackAnimation("weight", Animation.ANIMATIONTYPE_FLOAT, animationGroupWeight) : null;
		this._shares.push({ animation, group: animationGroup!, keys: animationGroups, weight }); // only called for tracks with a group
		const ends = animationGroups.map((key) => key.frame + getCinematicGroupLength(key));
		this._ends = [...new Set([...this._ends, ...ends])].sort((a, b) => a - b);
	}

	isMoved(frame: number): boolean {
		return this._shares.some(({ keys }) => findKey(keys, frame));
	}

	override evaluate(frame: number): unknown {
		return this.isMoved(frame) ? this._getValue(frame) : undefined;
	}

	/** Animations never set null. But if a mesh had no quaternion before the first group, it must have none again. */
	clearRest(frame: number): void {
		if (this._rest === null && !this.isMoved(frame) && this.findEnd(frame) === undefined) {
			SetPropertyByPath(this._target, this.targetProperty, null);
		}
	}

	/** When the latest group before this frame has ended. */
	findEnd(frame: number): number | undefined {
		return this._ends.findLast((end) => end < frame);
	}

	/** The value that the latest group has left, or the original one before the first group. */
	getLeft(frame: number): unknown {
		const end = this.findEnd(frame);
		if (end === undefined) {
			return this._rest;
		}
		if (!this._left.has(end)) {
			this._left.set(end, copy(this._getValue(end)));
		}
		return this._left.get(end);
	}

	private _getValue(frame: number): unknown {
		let latest = Number.NEGATIVE_INFINITY;
		let alone: unknown;
		const values: unknown[] = [];
		const weights: number[] = [];
		for (const { animation, group, keys, weight } of this._shares) {
			const key = findKey(keys, frame);
			const value = key && animation.evaluate(getShownFrame(key, frame));
			if (!key || value === undefined) {
				continue;
			}
			if (weight || group.weight !== 1) {
				values.push(value);
				weights.push(Math.max(0, Number(weight?.evaluate(frame) ?? group.weight)));
			} else if (key.frame >= latest) {
				latest = key.frame;
				alone = value;
			}
		}
		const below = () => alone ?? this.getLeft(frame);
		if (values.length === 0) {
			return below();
		}
		const sum = weights.reduce((sum, weight) => sum + weight, 0);
		const base = sum < 1 ? below() : undefined;
		if (base !== undefined && base !== null) {
			values.push(base);
			weights.push(1 - sum);
		}
		const total = weights.reduce((sum, weight) => sum + weight, 0) || 1;
		return Animation.Mix(
			this.dataType,
			values,
			weights.map((weight) => weight / total),
		);
	}
}

/** The values of the same property while no group changes it. */
class PausesAnimation extends Animation {
	/** The end whose remaining value was already applied. */
	writtenEnd: number | undefined;

	constructor(private readonly _groups: GroupsAnimation) {
		super(_groups.name, _groups.targetProperty, 60, _groups.dataType);
	}

	override evaluate(frame: number): unknown {
		const groups = this._groups;
		const end = groups.isMoved(frame) ? undefined : groups.findEnd(frame);
		// Applied once after each end, because the last frame before it may have been drawn too early.
		const isFree = groups.isPlaying && (end === undefined || end === this.writtenEnd);
		this.writtenEnd = end;
		return isFree || groups.isMoved(frame) ? undefined : groups.getLeft(frame);
	}
}

/** The last key that has begun, unless it is over. */
function findKey(keys: readonly CinematicGroup[], frame: number): CinematicGroup | undefined {
	const begun = keys.findLast((key) => key.frame <= frame);
	return begun && begun.speed !== 0 && frame <= begun.frame + getCinematicGroupLength(begun) ? begun : undefined;
}
