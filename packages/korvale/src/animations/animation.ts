import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import { type EasingFunction, parseEasing, serializeEasing } from "./easing.ts";
import { hermite, kindOf, matrixInterpolation, ValueType } from "./valueTypes.ts";

export interface AnimationKey {
	frame: number;
	value: unknown;
	/** Has the type of the value, in value units per frame. */
	inTangent?: unknown;
	outTangent?: unknown;
	/** `KEY_STEP`: the value holds until the next key. */
	interpolation?: number;
}

/** An action that is triggered at a frame. */
export interface AnimationEvent {
	frame: number;
	/**
	 * The end, for events that last longer than a frame. They are also triggered when an animation begins, or continues after a
	 * pause, before this frame.
	 */
	end?: number;
	/** Called with the current frame, which may be later than that of the event if a frame took long. */
	action(frame: number): void;
}

/** Shorter lists may be unsorted, because they are edited by hand. Longer ones are recordings, which are sorted. */
const maxHandmadeKeys = 64;

/** The number of keys up to a frame. */
function countUntil(keys: AnimationKey[], frame: number): number {
	let [low, high] = [0, keys.length];
	while (low < high) {
		const middle = (low + high) >> 1;
		if (keys[middle]!.frame <= frame) {
			low = middle + 1;
		} else {
			high = middle;
		}
	}
	return low;
}

/** Animates one property by a list of keyframes. */
export class Animation {
	static readonly ANIMATIONTYPE_FLOAT = ValueType.Float;
	static readonly ANIMATIONTYPE_VECTOR3 = ValueType.Vector3;
	static readonly ANIMATIONTYPE_QUATERNION = ValueType.Quaternion;
	static readonly ANIMATIONTYPE_MATRIX = ValueType.Matrix;
	static readonly ANIMATIONTYPE_COLOR3 = ValueType.Color3;
	static readonly ANIMATIONTYPE_VECTOR2 = ValueType.Vector2;
	static readonly ANIMATIONTYPE_COLOR4 = ValueType.Color4;

	/** Each repetition begins with the last value of the one before. */
	static readonly ANIMATIONLOOPMODE_RELATIVE = 0;
	static readonly ANIMATIONLOOPMODE_CYCLE = 1;
	/** Plays once and keeps the last value. */
	static readonly ANIMATIONLOOPMODE_CONSTANT = 2;

	static readonly KEY_STEP = 1;

	static get AllowMatricesInterpolation(): boolean {
		return matrixInterpolation.isOn;
	}

	static set AllowMatricesInterpolation(value: boolean) {
		matrixInterpolation.isOn = value;
	}

	/** The weighted mean of values of one type. The sum of the weights is 1. */
	static Mix(dataType: number, values: readonly unknown[], weights: readonly number[]): unknown {
		return kindOf(dataType).combine(values, weights);
	}

	name: string;
	targetProperty: string;
	framePerSecond: number;
	dataType: number;
	loopMode: number;
	/** Blends from the property's value at the start to the animation. */
	enableBlending = false;
	/** In each 1/60 s, the value approaches the animation by this part of the remaining difference. */
	blendingSpeed = 0.01;

	/** Triggered in the order of their frames while the animation plays. `goToFrame` triggers none. */
	events: readonly AnimationEvent[] | null = null;

	private _keys: AnimationKey[] = [];
	/** Other animations have the same list: the recordings of a crowd would fill the memory. */
	private _isShared = false;
	/** What the copies of a recording share. Its own list may be changed by whoever has asked for it. */
	private _copied: AnimationKey[] | null = null;
	private _easingFunction: EasingFunction | null = null;

	constructor(
		name: string,
		targetProperty: string,
		framePerSecond: number,
		dataType: number,
		loopMode: number = Animation.ANIMATIONLOOPMODE_CYCLE,
	) {
		this.name = name;
		this.targetProperty = targetProperty;
		this.framePerSecond = framePerSecond;
		this.dataType = dataType;
		this.loopMode = loopMode;
	}

	getClassName(): string {
		return "Animation";
	}

	get targetPropertyPath(): string[] {
		return this.targetProperty.split(".");
	}

	/** The list itself: callers may add, remove and sort keys, which takes effect with the next frame. */
	getKeys(): AnimationKey[] {
		if (this._isShared) {
			this.setKeys(this._copyKeys());
		}
		return this._keys;
	}

	setKeys(keys: AnimationKey[]): void {
		this._keys = keys;
		this._isShared = false;
	}

	/** For code that changes nothing. */
	_readKeys(): readonly AnimationKey[] {
		return this._keys;
	}

	private _copyKeys(): AnimationKey[] {
		const copy = (value: unknown) => (value === null || value === undefined ? value : kindOf(this.dataType).clone(value));
		return this._keys.map((key) => mapKey(key, copy));
	}

	private _useShared(keys: AnimationKey[]): void {
		this._keys = keys;
		this._isShared = keys.length > maxHandmadeKeys;
	}

	/** A key may hold the very vector that the animation is about to change, as in `{ frame: 0, value: door.position }`. */
	_releaseValue(value: unknown): void {
		if (typeof value === "object" && value !== null && this._keys.length <= maxHandmadeKeys) {
			for (const key of this._keys.filter((key) => key.value === value)) {
				key.value = kindOf(this.dataType).clone(value as never);
			}
		}
	}

	getHighestFrame(): number {
		return this._keys.reduce((highest, key) => Math.max(highest, key.frame), 0);
	}

	getEasingFunction(): EasingFunction | null {
		return this._easingFunction;
	}

	setEasingFunction(easing: EasingFunction | null): void {
		this._easingFunction = easing;
	}

	/**
	 * The value at a frame; undefined without keys. This may be the value of a key itself, so copy it before you store it.
	 * Interpolated values are written to `result`, if it is an object of the right type.
	 */
	evaluate(frame: number, result?: object | null): unknown {
		const keys = this._keys;
		let before: AnimationKey | undefined;
		let after: AnimationKey | undefined;
		if (keys.length > maxHandmadeKeys) {
			const count = countUntil(keys, frame);
			before = keys[count - 1];
			after = keys[count];
		} else {
			// Editors may leave a short list unsorted for a while, or with two keys on one frame, so this checks all keys.
			for (let index = 0; index < keys.length; index++) {
				const key = keys[index]!;
				if (key.frame <= frame) {
					if (before === undefined || key.frame >= before.frame) {
						before = key;
					}
				} else if (after === undefined || key.frame < after.frame) {
					after = key;
				}
			}
		}
		if (!before || !after || before.interpolation === Animation.KEY_STEP) {
			return (before ?? after)?.value;
		}
		const span = after.frame - before.frame;
		const gradient = (frame - before.frame) / span;
		const { outTangent } = before;
		const { inTangent } = after;
		if ((outTangent ?? inTangent ?? null) !== null) {
			return hermite(this.dataType, before.value, outTangent, after.value, inTangent, span, gradient);
		}
		const eased = this._easingFunction?.ease(gradient) ?? gradient;
		const isFitting = result?.constructor === (before.value as object | null | undefined)?.constructor;
		return kindOf(this.dataType).lerp(before.value, after.value, eased, isFitting ? result! : undefined);
	}

	clone(): Animation {
		const clone = new Animation(this.name, this.targetProperty, this.framePerSecond, this.dataType, this.loopMode);
		clone.enableBlending = this.enableBlending;
		clone.blendingSpeed = this.blendingSpeed;
		clone._easingFunction = this._easingFunction;
		if (!this._isShared && !(this._copied && areSameKeys(this._copied, this._keys))) {
			this._copied = this._copyKeys();
		}
		clone._useShared(this._isShared ? this._keys : this._copied!); // it was made just now
		if (!clone._isShared) {
			this._copied = null;
		}
		return clone;
	}

	/** `describeRecording`: what stands for long lists of keys that nobody can have changed since they were read. */
	serialize(describeRecording?: (keys: readonly AnimationKey[]) => unknown): PlainRecord {
		const write = (value: unknown) => (value === null || value === undefined ? value : kindOf(this.dataType).toData(value));
		const record: PlainRecord = {
			name: this.name,
			targetProperty: this.targetProperty,
			framePerSecond: this.framePerSecond,
			dataType: this.dataType,
			loopMode: this.loopMode,
			keys: (this._isShared && describeRecording?.(this._keys)) || this._keys.map((key) => mapKey(key, write)),
		};
		if (this.enableBlending) {
			record.enableBlending = true;
			record.blendingSpeed = this.blendingSpeed;
		}
		if (this._easingFunction) {
			record.easing = serializeEasing(this._easingFunction);
		}
		return record;
	}

	static Parse(record: PlainRecord): Animation {
		const animation = new Animation(record.name, record.targetProperty, record.framePerSecond, record.dataType, record.loopMode);
		const read = (data: unknown) => (data === null || data === undefined ? data : kindOf(record.dataType).fromData(data as never));
		animation.enableBlending = record.enableBlending ?? false;
		animation.blendingSpeed = record.blendingSpeed ?? animation.blendingSpeed;
		const known = record.keys && parsedKeys.get(record.keys);
		animation._useShared(known ?? (record.keys ?? []).map((key: AnimationKey) => mapKey(key, read)));
		if (animation._isShared) {
			parsedKeys.set(record.keys, animation._keys);
		}
		animation._easingFunction = record.easing ? parseEasing(record.easing) : null;
		return animation;
	}
}

RegisterClass("KORVALE.Animation", Animation);

/** Recordings that were read from records. In that of a game, several animations have the same keys. */
const parsedKeys = new WeakMap<object, AnimationKey[]>();

const areSameValues = (a: unknown, b: unknown): boolean =>
	a === b || (a as { equals?(other: unknown): boolean } | null | undefined)?.equals?.(b) === true;

const areSameKeys = (some: readonly AnimationKey[], others: readonly AnimationKey[]): boolean =>
	some.length === others.length &&
	some.every((key, index) => {
		const other = others[index]!;
		return (
			key.frame === other.frame &&
			key.interpolation === other.interpolation &&
			areSameValues(key.value, other.value) &&
			areSameValues(key.inTangent, other.inTangent) &&
			areSameValues(key.outTangent, other.outTangent)
		);
	});

/** A copy of the key with changed values. Missing tangents stay missing. */
function mapKey(key: AnimationKey, change: (value: unknown) => unknown): AnimationKey {
	const copy: AnimationKey = { frame: key.frame, value: change(key.value) };
	if (key.inTangent !== undefined) {
		copy.inTangent = change(key.inTangent);
	}
	if (key.outTangent !== undefined) {
		copy.outTangent = change(key.outTangent);
	}
	if (key.interpolation !== undefined) {
		copy.interpolation = key.interpolation;
	}
	return copy;
}
