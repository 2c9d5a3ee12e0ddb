import { Animation, type AnimationGroup, GetPropertyByPath } from "korvale";
import { getCinematicGroupLength } from "./keys.ts";
import { createTrackAnimation } from "./track-animation.ts";
import type { CinematicGroup, CinematicTrack } from "./types.ts";

/** One track's part in a property that animation groups move. */
interface Share {
	animation: Animation;
	group: AnimationGroup;
	keys: readonly CinematicGroup[];
	/** Null while nobody has set a weight: the group then moves the property alone. */
	weight: Animation | null;
}

/** The frame that a group shows at a frame of the film, while the key plays it. */
export function getShownFrame(key: CinematicGroup, frame: number): number {
	const { startFrame, endFrame, speed } = key;
	const length = Math.abs(endFrame - startFrame);
	const elapsed = frame - key.frame;
	const isAtEnd = elapsed >= getCinematicGroupLength(key);
	const gone = isAtEnd || length === 0 ? length : (elapsed * Math.abs(speed)) % length;
	return speed > 0 ? startFrame + gone : endFrame - gone;
}

const copy = (value: unknown): unknown => (value as { clone?(): unknown } | null | undefined)?.clone?.() ?? value;

/**
 * The way of one property through a film in which animation groups move it. A value depends on the frame alone, however one
 * comes there: between two groups the last picture stays, and before the first one what the property was.
 */
export class GroupsAnimation extends Animation {
	private readonly _shares: Share[] = [];
	/** Where groups end, and what they leave behind. */
	private _ends: number[] = [];
	private readonly _left = new Map<number, unknown>();
	private _rest: unknown;
	/** The film plays. Then the object is free while no group moves it: scripts may. */
	isPlaying = false;
	private _freeSince: number | null = null;

	constructor(
		private readonly _target: object,
		path: string,
		type: number,
	) {
		super(path, path, 60, type);
		this.takeRest();
	}

	/** What the property is while no group has moved it. */
	takeRest(): void {
		this._rest = copy(GetPropertyByPath(this._target, this.targetProperty));
		this._left.clear();
		this._freeSince = null;
	}

	add(animation: Animation, { animationGroup, animationGroups = [], animationGroupWeight = [] }: CinematicTrack): void {
		const weight =
			animationGroupWeight.length > 0 ? createTrackAnimation("weight", Animation.ANIMATIONTYPE_FLOAT, animationGroupWeight) : null;
		this._shares.push({ animation, group: animationGroup!, keys: animationGroups, weight }); // whoever adds it has a group
		const ends = animationGroups.map((key) => key.frame + getCinematicGroupLength(key));
		this._ends = [...new Set([...this._ends, ...ends])].sort((a, b) => a - b);
	}

	override evaluate(frame: number): unknown {
		if (!this.isPlaying) {
			return this._getValue(frame);
		}
		const isMoved = this._shares.some(({ keys }) => findKey(keys, frame));
		const freeSince = isMoved ? null : (this._findEnd(frame) ?? Number.NEGATIVE_INFINITY);
		// Once more after the end: the last picture before it may have come too early.
		const isFree = freeSince === Number.NEGATIVE_INFINITY || (freeSince !== null && freeSince === this._freeSince);
		this._freeSince = freeSince;
		return isFree ? undefined : this._getValue(frame);
	}

	private _findEnd(frame: number): number | undefined {
		return this._ends.findLast((end) => end < frame);
	}

	private _getLeft(frame: number): unknown {
		const end = this._findEnd(frame);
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
		const below = () => alone ?? this._getLeft(frame);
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

/** The last one that has begun and isn't over. */
function findKey(keys: readonly CinematicGroup[], frame: number): CinematicGroup | undefined {
	const begun = keys.findLast((key) => key.frame <= frame);
	return begun && begun.speed !== 0 && frame <= begun.frame + getCinematicGroupLength(begun) ? begun : undefined;
}
