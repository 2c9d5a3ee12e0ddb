/*
 * Plays animations of several objects as one unit. `start` sorts the pairs by target and asks the
 * scene for one animatable per target; that list is the state the class turns on, since the group
 * counts as started while it has entries. The setters and playback methods pass their work on to
 * these animatables, which report back through `_animatableEnded` until the last one ends the
 * group. Records name targets by id, and `Parse` finds them again through `AnimationTargets`, a
 * lazy search that several groups can share.
 */
import { Observable } from "../misc/observable.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import type { Animatable } from "./animatable.ts";
import { Animation } from "./animation.ts";
import { kindOf } from "./valueTypes.ts";

export interface TargetedAnimation {
	animation: Animation;
	target: object;
}

/**
 * The symbol stays in this module. `Object.keys` and `JSON.stringify` skip symbol keys, so the
 * scene doesn't turn up there.
 */
const groupScene = Symbol("scene");

/** Animations of several objects that play together. */
export class AnimationGroup {
	name: string;
	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	doNotSerialize = false;
	/** Set when an animation is added. If written, they limit what is played. */
	from = 0;
	to = 0;
	targetedAnimations: TargetedAnimation[] = [];
	readonly onAnimationGroupEndObservable = new Observable<AnimationGroup>();

	private _speedRatio = 1;
	/**
	 * Null until somebody sets a weight. Then `start` leaves the weight of the animatables alone
	 * and `serialize` writes none, although the getter says 1.
	 */
	private _weight: number | null = null;
	private _loopAnimation = false;
	/**
	 * One for each target while the group runs, paused or not. Empty means not started.
	 */
	private _animatables: Animatable[] = [];
	private _isPaused = false;
	[groupScene]: Scene;

	constructor(name: string, scene: Scene) {
		this.name = name;
		this[groupScene] = scene;
		scene.addAnimationGroup(this);
	}

	getClassName(): string {
		return "AnimationGroup";
	}

	getScene(): Scene {
		return this[groupScene];
	}

	get isStarted(): boolean {
		return this._animatables.length > 0;
	}

	get isPlaying(): boolean {
		return this.isStarted && !this._isPaused;
	}

	/** Negative: backwards. */
	get speedRatio(): number {
		return this._speedRatio;
	}

	set speedRatio(value: number) {
		this._speedRatio = value;
		for (const animatable of this._animatables) {
			animatable.speedRatio = value;
		}
	}

	/** The weight when several groups animate the same objects. */
	get weight(): number {
		return this._weight ?? 1;
	}

	set weight(value: number) {
		this._weight = value;
		for (const animatable of this._animatables) {
			animatable.weight = value;
		}
	}

	get loopAnimation(): boolean {
		return this._loopAnimation;
	}

	set loopAnimation(value: boolean) {
		this._loopAnimation = value;
		for (const animatable of this._animatables) {
			animatable.loopAnimation = value;
		}
	}

	/**
	 * A group that is running doesn't take up the new animation before its next `start`. Keys are
	 * only read here, so a shared recording isn't copied.
	 */
	addTargetedAnimation(animation: Animation, target: object): TargetedAnimation {
		const frames = animation._readKeys().map((key) => key.frame);
		if (frames.length > 0) {
			// Reduced pair by pair, because a long recording spread into the arguments of
			// `Math.min` could exceed the engine's limit.
			const [first, last] = [frames.reduce((a, b) => Math.min(a, b)), frames.reduce((a, b) => Math.max(a, b))];
			// The first animation replaces the initial zeros: keys from 5 to 8 give the range 5 to
			// 8, not 0 to 8. A second one from 2 to 6 widens it to 2 to 8.
			const isFirst = this.targetedAnimations.length === 0;
			this.from = isFirst ? first : Math.min(this.from, first);
			this.to = isFirst ? last : Math.max(this.to, last);
		}
		const targeted = { animation, target };
		this.targetedAnimations.push(targeted);
		return targeted;
	}

	/**
	 * Takes out the first pair with this animation. The range stays, and a running group goes on
	 * with what it was started with.
	 */
	removeTargetedAnimation(animation: Animation): void {
		const index = this.targetedAnimations.findIndex((targeted) => targeted.animation === animation);
		if (index >= 0) {
			this.targetedAnimations.splice(index, 1);
		}
	}

	/** Makes every animation start at `from` and end at `to`, by repeating its first and last values. */
	normalize(from = this.from, to = this.to): this {
		for (const { animation } of this.targetedAnimations) {
			// The list is changed in place below, so the animation needs its own one. `getKeys`
			// replaces a shared list with a copy first.
			const keys = animation.getKeys();
			if (keys.length === 0) {
				continue;
			}
			// Copied, so that the new key doesn't share its value.
			const valueAt = (frame: number) => kindOf(animation.dataType).clone(animation.evaluate(frame));
			// Short lists may be unsorted, and the checks below take the first and last entries
			// for the earliest and latest frames.
			keys.sort((a, b) => a.frame - b.frame);
			if (keys[0]!.frame > from) {
				keys.unshift({ frame: from, value: valueAt(from) });
			}
			if (keys.at(-1)!.frame < to) {
				keys.push({ frame: to, value: valueAt(to) });
			}
		}
		this.from = from;
		this.to = to;
		return this;
	}

	start(loop = false, speedRatio = 1, from = this.from, to = this.to): this {
		// Ends an earlier run without telling the observers of the group.
		this._end();
		this._speedRatio = speedRatio;
		this._loopAnimation = loop;
		this._isPaused = false;
		const scene = this.getScene();
		// `from` and `to` hold for this run only, whereas speed and repetition are kept for a
		// later `play`.
		this._animatables = [...groupByTarget(this.targetedAnimations)].map(([target, targeted]) => {
			const animations = targeted.map(({ animation }) => animation);
			const animatable = scene.beginDirectAnimation(target, animations, from, to, loop, speedRatio);
			if (this._weight !== null) {
				animatable.weight = this._weight;
			}
			animatable.onAnimationEndObservable.addOnce((ended) => this._animatableEnded(ended));
			return animatable;
		});
		return this;
	}

	private _animatableEnded(ended: Animatable): void {
		// Animatables of a run that `_end` has dropped are no longer in the list, so their ends
		// don't count.
		if (!this._animatables.includes(ended)) {
			return;
		}
		this._animatables = this._animatables.filter((animatable) => animatable !== ended);
		if (this._animatables.length === 0 && !this.getScene().isDisposed) {
			this.onAnimationGroupEndObservable.notify(this);
		}
	}

	/** Continues after a pause, or starts. */
	play(loop = this._loopAnimation): this {
		if (!this.isStarted) {
			return this.start(loop, this._speedRatio);
		}
		// Through the setter, so that the running animatables learn of it too.
		this.loopAnimation = loop;
		this._isPaused = false;
		for (const animatable of this._animatables) {
			animatable.restart();
		}
		return this;
	}

	pause(): this {
		// Pausing a group that isn't started leaves no trace: a later `start` or `play` runs at
		// once.
		this._isPaused = this.isStarted;
		for (const animatable of this._animatables) {
			animatable.pause();
		}
		return this;
	}

	/** Immediately shows the pose of a frame. A playing group continues from there. */
	goToFrame(frame: number): this {
		if (this.isStarted) {
			for (const animatable of this._animatables) {
				animatable.goToFrame(frame);
			}
			return this;
		}
		// Speed and repetition are handed over because `start` overwrites the stored ones. With
		// its defaults, a speed of 2 would become 1.
		this.start(this._loopAnimation, this._speedRatio).goToFrame(frame);
		// Not `stop`, which would report an end to the observers although nothing was played.
		this._end();
		return this;
	}

	/** Returns to the first frame. */
	reset(): this {
		if (!this.isStarted) {
			// A backwards run begins at the end of the range: at speed -1 and a range of 0 to 10,
			// this shows frame 10.
			return this.goToFrame(this._speedRatio < 0 ? this.to : this.from);
		}
		for (const animatable of this._animatables) {
			animatable.reset();
		}
		return this;
	}

	/** Stops the group. The objects keep their pose. */
	stop(): this {
		// The check makes a second `stop` silent, so each run reports its end once.
		if (this.isStarted) {
			this._end();
			this.onAnimationGroupEndObservable.notify(this);
		}
		return this;
	}

	private _end(): void {
		const animatables = this._animatables;
		// Emptied before the animatables are stopped, so that `_animatableEnded` ignores any end
		// they report from the loop below.
		this._animatables = [];
		this._isPaused = false;
		for (const animatable of animatables) {
			animatable.stop();
		}
	}

	/** A copy of the group for other objects. `targetConverter` returns the new target for each old one. */
	clone(
		name: string,
		targetConverter: (target: object) => object | null | undefined = (target) => target,
		scene = this.getScene(),
	): AnimationGroup {
		const clone = new AnimationGroup(name, scene);
		for (const { animation, target } of this.targetedAnimations) {
			// Pairs for which the converter returns nothing are left out of the copy.
			const newTarget = targetConverter(target);
			if (newTarget) {
				clone.addTargetedAnimation(animation.clone(), newTarget);
			}
		}
		// Written after the animations were added, because adding them computes the range from
		// their keys and would undo a range that was set by hand.
		clone.from = this.from;
		clone.to = this.to;
		clone._speedRatio = this._speedRatio;
		clone._weight = this._weight;
		clone._loopAnimation = this._loopAnimation;
		clone.metadata = CopyRecord(this.metadata);
		return clone;
	}

	/** `describeRecording`: as for `Animation.serialize`. */
	serialize(describeRecording?: Parameters<Animation["serialize"]>[0]): PlainRecord {
		const record: PlainRecord = {
			name: this.name,
			id: this.id,
			uniqueId: this.uniqueId,
			from: this.from,
			to: this.to,
			speedRatio: this._speedRatio,
			loopAnimation: this._loopAnimation,
			targetedAnimations: this.targetedAnimations.map(({ animation, target }) => ({
				targetId: (target as { id?: string }).id, // a target without an id couldn't be found again
				animation: animation.serialize(describeRecording),
			})),
		};
		if (this._weight !== null) {
			record.weight = this._weight;
		}
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		return record;
	}

	dispose(): void {
		// Ended without a notification, before the observers are dropped and the scene lets go of
		// the group.
		this._end();
		this.onAnimationGroupEndObservable.clear();
		this.getScene().removeAnimationGroup(this);
	}

	/**
	 * Finds the targets by id, and leaves out animations whose targets are missing. Groups that are read together share `targets`:
	 * otherwise, each would search the whole scene.
	 */
	static Parse(record: PlainRecord, scene: Scene, _rootUrl = "", targets = new AnimationTargets(scene)): AnimationGroup {
		const group = new AnimationGroup(String(record.name ?? ""), scene);
		for (const { targetId, animation } of record.targetedAnimations) {
			const target = targets.find(targetId);
			if (target) {
				group.addTargetedAnimation(Animation.Parse(animation), target);
			}
		}
		group.id = record.id ?? group.id;
		group.uniqueId = record.uniqueId ?? group.uniqueId;
		// After the loop, because adding animations has set the range from the keys. Without a
		// stored range, that one remains.
		group.from = record.from ?? group.from;
		group.to = record.to ?? group.to;
		group._speedRatio = record.speedRatio ?? 1;
		group._loopAnimation = record.loopAnimation ?? false;
		group._weight = record.weight ?? null;
		group.metadata = CopyRecord(record.metadata ?? null);
		return group;
	}
}

/**
 * Targets are told apart by identity. A `Map` keeps the order of insertion, so animatables start
 * in the order in which their targets were first added.
 */
function groupByTarget(all: TargetedAnimation[]): Map<object, TargetedAnimation[]> {
	const groups = new Map<object, TargetedAnimation[]>();
	for (const targeted of all) {
		const group = groups.get(targeted.target);
		if (group) {
			group.push(targeted);
		} else {
			groups.set(targeted.target, [targeted]);
		}
	}
	return groups;
}

/** The objects that animations can move, by their ids. It goes through the scene only once, and not further than it is asked. */
export class AnimationTargets {
	private readonly _known = new Map<unknown, object>();
	/**
	 * Stays where the last search stopped, so the next one continues from there.
	 */
	private readonly _others: Iterator<{ id?: string }>;

	constructor(scene: Scene) {
		// The body of a generator runs only when a value is asked for, so nothing is searched yet.
		this._others = listPossibleTargets(scene);
	}

	/** The first object with this id. */
	find(id: string): object | undefined {
		// With the ids a, b and c in the scene, asking for b reads a and b; asking for a then
		// needs no search. An unknown id reads the rest, after which the map alone answers.
		while (!this._known.has(id)) {
			const { value, done } = this._others.next();
			if (done) {
				break;
			}
			// The first object keeps an id that occurs twice, and objects without one are passed
			// over.
			if (value.id !== undefined && !this._known.has(value.id)) {
				this._known.set(value.id, value);
			}
		}
		return this._known.get(id);
	}
}

/**
 * The order decides which object wins when ids are equal: a mesh comes before a light, for
 * instance.
 */
function* listPossibleTargets(scene: Scene): Generator<{ id?: string }> {
	for (const lists of scene._searched) {
		yield* lists.meshes;
		yield* lists.transformNodes;
		yield* lists.lights;
		yield* lists.cameras;
		yield* lists.skeletons.flatMap(({ bones }) => bones);
		yield* lists.morphTargetManagers.flatMap((shapes) => Array.from({ length: shapes.numTargets }, (_, index) => shapes.getTarget(index)));
		yield* lists.materials;
		yield* lists.multiMaterials;
		yield* lists.particleSystems;
	}
}

RegisterClass("KORVALE.AnimationGroup", AnimationGroup);
