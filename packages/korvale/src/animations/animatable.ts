import { Observable } from "../misc/observable.ts";
import type { Animation } from "./animation.ts";
import { Mixer } from "./mixer.ts";
import { type DueEvent, RunningAnimation } from "./runningAnimation.ts";

export interface AnimatableOptions {
	from: number;
	to: number;
	loop?: boolean;
	speedRatio?: number;
	onEnd?: () => void;
}

/** Everything that is being animated in a scene. */
interface Player {
	readonly running: readonly Animatable[];
	forget(animatable: Animatable): void;
}

/** The animations that are running on one object. Created by `Scene.beginAnimation` and similar functions. */
export class Animatable {
	target: object;
	loopAnimation: boolean;
	/** Negative: backwards, from the end. */
	speedRatio: number;
	fromFrame: number;
	toFrame: number;
	readonly onAnimationEndObservable = new Observable<Animatable>();

	private readonly _running: readonly RunningAnimation[];
	private _weight: number | null = null;
	private _isPaused = false;
	private _hasEnded = false;
	/** The first frame shows the start. */
	private _isFresh = true;
	/** The animation was paused. Events that last longer than a frame, such as sounds, are then triggered again. */
	private _isResumed = false;
	private _onEnd?: () => void;
	private _player: Player;

	constructor(target: object, animations: Animation[], options: AnimatableOptions, player: Player) {
		this.target = target;
		this.fromFrame = options.from;
		this.toFrame = options.to;
		this.loopAnimation = options.loop ?? false;
		this.speedRatio = options.speedRatio ?? 1;
		this._onEnd = options.onEnd;
		this._player = player;
		this._running = animations.map((animation) => new RunningAnimation(animation, target));
		this._writeStart();
	}

	/** The weight when several animations change the same property; 1 if it was never set. */
	get weight(): number {
		return this._weight ?? 1;
	}

	set weight(weight: number) {
		this._weight = weight;
	}

	get isPaused(): boolean {
		return this._isPaused;
	}

	get hasEnded(): boolean {
		return this._hasEnded;
	}

	get animations(): Animation[] {
		return this._running.map(({ animation }) => animation);
	}

	/** It has its properties for itself, as it was never given a weight. */
	get isUnweighted(): boolean {
		return this._weight === null;
	}

	/** Whether it animates a property, or a part of it. */
	writes(property: string): boolean {
		return this._running.some(
			({ animation: { targetProperty } }) => targetProperty === property || targetProperty.startsWith(`${property}.`),
		);
	}

	/** The current frame of the first animation. */
	get masterFrame(): number {
		const passed = this._running[0]?.passed ?? 0;
		return this.fromFrame + (this.toFrame >= this.fromFrame ? passed : -passed);
	}

	private get _span(): number {
		return Math.abs(this.toFrame - this.fromFrame);
	}

	private _writeStart(): void {
		for (const running of this._running) {
			running.startAt(this.speedRatio < 0 ? this._span : 0);
		}
		this._isFresh = true;
	}

	pause(): void {
		this._isPaused = true;
	}

	/** Continues after a pause. */
	restart(): void {
		this._isResumed = this._isPaused;
		this._isPaused = false;
	}

	/** Back to the first frame, at once. */
	reset(): void {
		this._writeStart();
		this._show(this.speedRatio < 0 ? this.toFrame : this.fromFrame);
	}

	/** Immediately sets the values of a frame. A playing animation continues from there. */
	goToFrame(frame: number): void {
		const passed = this.toFrame >= this.fromFrame ? frame - this.fromFrame : this.fromFrame - frame;
		for (const running of this._running) {
			running.startAt(passed);
		}
		this._isFresh = true;
		this._show(frame);
	}

	/** An animation with a weight shares the property with all others that have one, as when they play. */
	private _show(frame: number): void {
		const mixer = new Mixer();
		const isAlone = this._weight === null || this._hasEnded;
		const isSharing = ({ target, _weight }: Animatable) => target === this.target && _weight !== null;
		for (const shown of isAlone ? [this] : this._player.running.filter(isSharing)) {
			for (const running of shown._running) {
				running.show(shown === this ? frame : shown.masterFrame, mixer, shown._weight);
			}
		}
		mixer.write();
	}

	/** Ends it at the current frame. The end is reported once, whatever the reason; but a level that ends has not come to its end. */
	stop(isSceneOver = false): void {
		if (this._hasEnded) {
			return;
		}
		this._hasEnded = true;
		this._player.forget(this);
		if (!isSceneOver) {
			this._onEnd?.();
		}
		this.onAnimationEndObservable.notify(this);
		this.onAnimationEndObservable.clear();
	}

	waitAsync(): Promise<Animatable> {
		return new Promise((resolve) => {
			if (this._hasEnded) {
				resolve(this);
			} else {
				this.onAnimationEndObservable.addOnce(resolve);
			}
		});
	}

	/** Called by the scene once per frame. Returns true when the end is reached; the caller then stops it. */
	advance(milliseconds: number, mixer: Mixer, due: DueEvent[]): boolean {
		if (this._isPaused || this._hasEnded) {
			return false;
		}
		const isFresh = this._isFresh;
		const seconds = isFresh ? 0 : (milliseconds / 1000) * this.speedRatio;
		this._isFresh = false;
		const isResumed = this._isResumed;
		this._isResumed = false;
		let isOver = true;
		for (const running of this._running) {
			const frames = seconds * (running.animation.framePerSecond || 60);
			const { fromFrame, toFrame, loopAnimation, _weight } = this;
			const { passed } = running;
			const isDone = running.advance(frames, fromFrame, toFrame, loopAnimation, this.speedRatio < 0, mixer, _weight);
			running.collectEvents(due, fromFrame, toFrame, isFresh ? null : passed, isResumed);
			isOver = isOver && isDone;
		}
		return isOver;
	}
}
