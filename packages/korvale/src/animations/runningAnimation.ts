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

/** An event whose frame has come. */
export interface DueEvent {
	event: AnimationEvent;
	/** The frame that is shown now. */
	frame: number;
}

/** A sixtieth of a second can't be told exactly, and hundreds of them would miss the frame of a cut by a hair. */
const toExactFrame = (frame: number): number => {
	const whole = Math.round(frame);
	return Math.abs(frame - whole) < 1e-6 ? whole : frame;
};

/** One for all: a crowd's frame takes as long as the objects that it has to look at. */
const direct: readonly string[] = [];

/** One animation that is playing on one property of one object. */
export class RunningAnimation {
	/** Frames gone since the start, in playing direction. */
	private _passed = 0;
	/** By how many frames the last step went on, and how often it began anew. */
	private _moved = 0;
	private _loops = 0;
	/** What earlier repetitions have added, in relative mode. */
	private _base: unknown = null;
	private _original: unknown;
	private _glide = 0;
	private _path = "";
	/** The names that lead from the target to the owner of the property; null when the path is refused. */
	private _ownerPath: readonly string[] | null = null;
	private _name = "";
	/** The last owner that had the property as a field of its own. */
	private _fieldOwner: object | null = null;

	constructor(
		readonly animation: Animation,
		readonly target: object,
	) {
		this._original = this.copy(this.readValue());
		const owner = this._findOwner();
		if (!owner || !(this._name in owner)) {
			const name = (target as { name?: string }).name ?? "";
			WarnOnce(`The animation "${animation.name}" moves nothing: "${name}" has no "${animation.targetProperty}".`);
		}
	}

	get passed(): number {
		return this._passed;
	}

	/** The object whose property is written; the path is followed anew, since materials and the like may be exchanged. */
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

	/** The value found when the animation began; weights blend with it. */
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

	/** Inspectors hold on to vectors and colours, so these take new values without being exchanged; accessors want to be told. */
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

	/** Starts over at `passed` frames from the start. */
	startAt(passed: number): void {
		this._passed = passed;
		this._base = null;
	}

	/** Goes on by some frames (back, when negative) and writes the value. True when the end is reached. */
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
			// Played backwards, a repetition begins with the last frame and ends with the first.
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
	 * Adds the events between two frames, in playing order: those after the first, up to the second. Where the
	 * animation begins (`passed` is null), those of its first frame and what has begun before and still lasts.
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
		// Through the end, and on from the start. Of a frame that took several loops, only the last one counts.
		const [first, last] = this._moved >= 0 ? [from, to] : [to, from];
		pass(before, last);
		pass(first, frame, true);
	}

	/** Writes the value of a frame at once. */
	show(frame: number, mixer: Mixer, weight: number | null): void {
		this._show(frame, mixer, weight, 0);
	}

	private _show(frame: number, mixer: Mixer, weight: number | null, passed: number): void {
		const { animation } = this;
		const isGliding = animation.enableBlending && this._glide < 1;
		if (weight === null && this._base === null && !isGliding) {
			// Nearly always: what the keys say is the value, so it is computed in place.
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
