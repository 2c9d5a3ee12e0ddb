import type { Quaternion } from "../maths/quaternion.ts";
import { refusedNames } from "../misc/propertyPath.ts";
import { WarnOnce } from "../misc/warnOnce.ts";
import { Animation, type AnimationEvent } from "./animation.ts";
import type { Mixer } from "./mixer.ts";
import { kindOf, ValueType } from "./valueTypes.ts";

interface Copyable {
	copyFrom?(other: unknown): unknown;
	clone?(): unknown;
	constructor: unknown;
}

/** An event whose frame was reached. */
export interface DueEvent {
	event: AnimationEvent;
	/** The current frame. */
	frame: number;
}

/** Tolerance for rounding errors: the sum of hundreds of sixtieths of a second would otherwise just miss a frame. */
const toExactFrame = (frame: number): number => {
	const whole = Math.round(frame);
	return Math.abs(frame - whole) < 1e-6 ? whole : frame;
};

/** For properties of the target itself. Shared, because an array for each animation would slow down large crowds. */
const direct: readonly string[] = [];

/** One running animation of one property of one object. */
export class RunningAnimation {
	/** Frames since the start, in playing direction. */
	private _passed = 0;
	/** The number of frames in the last step, and how often it started again. */
	private _moved = 0;
	private _loops = 0;
	/** What earlier repetitions have added, in relative mode. */
	private _base: unknown = null;
	private _original: unknown;
	private _glide = 0;
	private _path = "";
	/** The names that lead from the target to the owner of the property; null when the path isn't allowed. */
	private _ownerPath: readonly string[] | null = null;
	private _name = "";
	/** The last owner for which the property was an own field. */
	private _fieldOwner: object | null = null;

	constructor(
		readonly animation: Animation,
		readonly target: object,
	) {
		const value = this.readValue();
		this._original = this.copy(value);
		animation._releaseValue(value);
		const owner = this._findOwner();
		if (!owner || !(this._name in owner)) {
			const name = (target as { name?: string }).name ?? "";
			WarnOnce(`The animation "${animation.name}" moves nothing: "${name}" has no "${animation.targetProperty}".`);
		}
	}

	get passed(): number {
		return this._passed;
	}

	/** The object with the property. Found again each time, because materials and the like may be replaced. */
	private _findOwner(): Record<string, unknown> | null {
		if (this.animation.targetProperty !== this._path) {
			this._readPath();
		}
		if (this._ownerPath === null) {
			return null;
		}
		let owner: unknown = this.target;
		for (let index = 0; index < this._ownerPath.length; index++) {
			owner = (owner as Record<string, unknown> | null | undefined)?.[this._ownerPath[index]!];
		}
		return owner && typeof owner === "object" ? (owner as Record<string, unknown>) : null;
	}

	private _readPath(): void {
		this._path = this.animation.targetProperty;
		const names = this._path.split(".");
		const ownerPath = names.length === 1 ? direct : names.slice(0, -1);
		this._ownerPath = names.some((name) => refusedNames.has(name)) ? null : ownerPath;
		this._name = names.at(-1)!;
		this._fieldOwner = null;
	}

	readValue(): unknown {
		return this._findOwner()?.[this._name];
	}

	/** The value at the start of the animation, for blending by weights. */
	get original(): unknown {
		return this._original;
	}

	copy(value: unknown): unknown {
		return (value as Copyable | null | undefined)?.clone?.() ?? value;
	}

	writeValue(value: unknown): void {
		const owner = this._findOwner();
		if (owner) {
			this._write(owner, this._lastingValue(owner), value);
		}
	}

	/** Vectors and colours are changed in place, because inspectors keep references to them. Setters have to be called instead. */
	private _lastingValue(owner: Record<string, unknown>): Copyable | null {
		const present = owner[this._name] as Copyable | null | undefined;
		if (!present?.copyFrom) {
			return null;
		}
		if (this._fieldOwner !== owner) {
			if (!Object.hasOwn(owner, this._name)) {
				return null;
			}
			this._fieldOwner = owner;
		}
		return present;
	}

	private _write(owner: Record<string, unknown>, lasting: Copyable | null, value: unknown): void {
		if (value === undefined || (lasting !== null && value === lasting)) {
			return;
		}
		if (lasting !== null && lasting.constructor === (value as Copyable | null)?.constructor) {
			lasting.copyFrom!(value);
		} else {
			owner[this._name] = this.copy(value);
		}
	}

	/** Restarts at `passed` frames from the start. */
	startAt(passed: number): void {
		this._passed = passed;
		this._base = null;
	}

	/** Advances by some frames (backwards when negative) and sets the value. Returns true when the end is reached. */
	advance(frames: number, from: number, to: number, loop: boolean, isBackwards: boolean, mixer: Mixer, weight: number | null): boolean {
		const span = Math.abs(to - from);
		this._passed = toExactFrame(this._passed + frames);
		this._moved = frames;
		this._loops = 0;
		const isOver = isBackwards ? this._passed <= 0 : this._passed >= span;
		const holdsEnd = !loop || span === 0 || this.animation.loopMode === Animation.ANIMATIONLOOPMODE_CONSTANT;
		if (holdsEnd) {
			this._passed = Math.min(span, Math.max(0, this._passed));
		} else {
			// When played backwards, a repetition begins with the last frame and ends with the first.
			const loops = isBackwards ? Math.ceil(this._passed / span) - 1 : Math.floor(this._passed / span);
			this._passed -= loops * span;
			this._loops = loops;
			if (loops !== 0 && this.animation.loopMode === Animation.ANIMATIONLOOPMODE_RELATIVE) {
				this._addLoops(loops, from, to);
			}
		}
		this._show(from + (to >= from ? this._passed : -this._passed), mixer, weight, Math.abs(frames));
		return !loop && isOver;
	}

	/**
	 * Adds the events between two frames in playing order, without those of the first frame. If the animation begins here
	 * (`passed` is null), also adds those of its first frame, and earlier ones that still last.
	 */
	collectEvents(due: DueEvent[], from: number, to: number, passed: number | null, isResumed: boolean): void {
		const { events } = this.animation;
		if (!events) {
			return;
		}
		const toFrame = (elapsed: number) => from + (to >= from ? elapsed : -elapsed);
		const frame = toFrame(this._passed);
		const before = passed === null ? frame : toFrame(passed);
		const add = (events: readonly AnimationEvent[]) => due.push(...events.map((event) => ({ event, frame })));
		if (passed === null || isResumed) {
			add(events.filter(({ frame: start, end = start }) => start < before && before < end));
		}
		if (passed === null) {
			add(events.filter((event) => event.frame === frame));
			return;
		}
		const isForwards = this._moved >= 0 === to >= from;
		const pass = (start: number, end: number, isFromStart = false) => {
			const [low, high] = isForwards ? [start, end] : [end, start];
			const passed = events.filter((event) => event.frame >= low && event.frame <= high && (isFromStart || event.frame !== start));
			add(passed.sort((a, b) => (isForwards ? a.frame - b.frame : b.frame - a.frame)));
		};
		if (this._loops === 0) {
			pass(before, frame);
			return;
		}
		// To the end, and then from the start. If a frame contains several loops, only the last one counts.
		const [first, last] = this._moved >= 0 ? [from, to] : [to, from];
		pass(before, last);
		pass(first, frame, true);
	}

	/** Immediately sets the value of a frame, without blending. */
	show(frame: number, mixer: Mixer, weight: number | null): void {
		this._glide = 1;
		this._show(frame, mixer, weight, 0);
	}

	private _show(frame: number, mixer: Mixer, weight: number | null, passed: number): void {
		const { animation } = this;
		const isGliding = animation.enableBlending && this._glide < 1;
		if (weight === null && this._base === null && !isGliding) {
			// The most common case: the interpolated value isn't changed any further, so it is computed in place.
			const owner = this._findOwner();
			if (owner) {
				const lasting = this._lastingValue(owner);
				this._write(owner, lasting, animation.evaluate(frame, lasting) ?? undefined);
			}
			return;
		}
		let value = animation.evaluate(frame);
		if (value === undefined || value === null) {
			return;
		}
		const kind = kindOf(animation.dataType);
		if (this._base !== null) {
			value =
				animation.dataType === ValueType.Quaternion
					? (this._base as Quaternion).multiply(value as Quaternion)
					: kind.combine([value, this._base], [1, 1]);
		}
		if (isGliding && this._original !== null && this._original !== undefined) {
			this._glide = Math.min(1, this._glide + (animation.blendingSpeed * passed * 60) / (animation.framePerSecond || 60));
			value = kind.lerp(this._original, value, this._glide);
		}
		if (weight === null) {
			this.writeValue(value);
		} else {
			mixer.add(this, value, weight);
		}
	}

	private _addLoops(loops: number, from: number, to: number): void {
		const { animation } = this;
		const [start, end] = [animation.evaluate(from), animation.evaluate(to)];
		if (start === undefined || end === undefined || animation.dataType === ValueType.Matrix) {
			return;
		}
		if (animation.dataType === ValueType.Quaternion) {
			const forward = (end as Quaternion).multiply((start as Quaternion).inverse());
			const step = loops > 0 ? forward : forward.inverse();
			for (let loop = Math.min(1000, Math.abs(loops)); loop > 0; loop--) {
				this._base = this._base ? step.multiply(this._base as Quaternion).normalize() : step;
			}
			return;
		}
		const kind = kindOf(animation.dataType);
		const added = kind.combine([end, start], [loops, -loops]);
		this._base = this._base === null ? added : kind.combine([this._base, added], [1, 1]);
	}
}
