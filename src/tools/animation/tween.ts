import { type Animatable, Animation, type EasingFunction, GetPropertyByPath, type Scene, SetPropertyByPath } from "korvale";
import { getAnimationTypeForObject } from "korvale-editor-tools";
import { listen } from "../listen.ts";
import { checkTargetTweens, registerTarget, registerTween, registerTweenEnded, tweensMap } from "./tween-registry.ts";

export interface TweenEasing {
	type: EasingFunction;
	/** Written into the function, which may serve other tweens too. */
	mode?: number;
}

/** What a property does. A plain value is the value to reach. */
export interface TweenProperty {
	/** The value to reach; `to` says the same. */
	value?: unknown;
	to?: unknown;
	/** Set at once; without it the tween starts at the present value. */
	from?: unknown;
	/** In seconds, as everything here. */
	delay?: number;
	duration?: number;
	easing?: TweenEasing;
}

export interface TweenOptions {
	scene?: Scene;
	delay?: number;
	easing?: TweenEasing;
	loop?: boolean;
	/** Stops what runs on the target before. */
	killAllTweensOfTarget?: boolean;
	/** Animates properties, too, that have their final value already. */
	noOptimize?: boolean;
	/** Path of a property ("position.x") → what it does. The options may hold such paths directly. */
	properties?: Record<string, unknown>;
	onStart?: () => void;
	onUpdate?: () => void;
	onComplete?: () => void;
	[path: string]: unknown;
}

const reservedKeys = new Set([
	"scene",
	"delay",
	"easing",
	"loop",
	"killAllTweensOfTarget",
	"noOptimize",
	"properties",
	"onStart",
	"onUpdate",
	"onComplete",
]);

const framesPerSecond = 60;

type Comparable = { clone?: () => unknown; equals?: (other: unknown) => boolean } | null | undefined;

const copyOf = (value: unknown) => ((value as Comparable)?.clone ? (value as Comparable)!.clone!() : value);
const areEqual = (a: unknown, b: unknown) => ((a as Comparable)?.equals ? (a as Comparable)!.equals!(b) : a === b);

/** Moves properties of any object from their present values to others. Awaiting it waits for the end. */
export class Tween implements PromiseLike<void> {
	/** Plays the tweens that name no scene. */
	static Scene: Scene | null = null;
	static DefaultEasing: TweenEasing | null = null;

	readonly promise: Promise<void>;

	constructor(readonly animatables: Animatable[]) {
		this.promise = Promise.all(animatables.map((animatable) => animatable.waitAsync())).then(() => {});
	}

	static create(targets: object | (object | null)[], duration: number, options: TweenOptions): Tween {
		if (!Tween.Scene) {
			throw new Error("Scene not available for tween");
		}
		if (options.killAllTweensOfTarget) {
			Tween.killTweensOf(targets);
		}
		const properties = collectProperties(options);
		const scene = options.scene ?? Tween.Scene;
		const list = [targets].flat().filter((target): target is object => target !== null && target !== undefined);

		const animatables = list.map((target) => {
			registerTarget(target);
			const tracks = Object.keys(properties).flatMap((path) => createTrack(target, path, properties[path], duration, options) ?? []);
			const lastFrame = Math.max(0, ...tracks.map((track) => track.endFrame));
			const animations = tracks.flatMap((track) => track.animation ?? []);
			return scene.beginDirectAnimation(target, animations, 0, lastFrame, options.loop ?? false, 1, options.onComplete);
		});

		const tween = new Tween(animatables);
		if (options.onStart) {
			scene.onBeforeAnimationsObservable.addOnce(options.onStart);
		}
		if (options.onUpdate) {
			const stop = listen(scene.onAfterRenderObservable, options.onUpdate);
			void tween.promise.then(stop);
		}
		for (const target of list) {
			registerTween(target, tween);
			registerTweenEnded(target, tween);
			checkTargetTweens(target);
		}
		return tween;
	}

	/** The same for numbers among an element's inline styles, such as its opacity. */
	static createForCSS(element: HTMLElement, duration: number, options: TweenOptions): Tween {
		const properties = collectProperties(options);
		const style = element.style as unknown as Record<string, string>; // by name, as the caller gives it
		const values: Record<string, number> = {};
		for (const [name, entry] of Object.entries(properties)) {
			const from = isTweenProperty(entry) ? entry.from : undefined;
			values[name] = typeof from === "number" ? from : Number.parseFloat(style[name] ?? "") || 0;
		}
		const onUpdate = () => {
			for (const [name, value] of Object.entries(values)) {
				style[name] = String(value);
			}
		};
		return Tween.create(values, duration, { ...options, onUpdate });
	}

	/** True when something ran. */
	static killTweensOf(targets: object | (object | null)[]): boolean {
		let hadTweens = false;
		for (const target of [targets].flat()) {
			const tweens = target && tweensMap.get(target);
			if (tweens && tweens.length > 0) {
				for (const tween of [...tweens]) {
					tween.stop();
				}
				tweensMap.delete(target);
				hadTweens = true;
			}
		}
		return hadTweens;
	}

	static killAllTweens(): void {
		Tween.killTweensOf([...tweensMap.keys()]);
		tweensMap.clear();
	}

	pause(): void {
		for (const animatable of this.animatables) {
			animatable.pause();
		}
	}

	/** Back to the first frame. */
	reset(): void {
		for (const animatable of this.animatables) {
			animatable.reset();
		}
	}

	stop(): void {
		for (const animatable of this.animatables) {
			animatable.stop();
		}
	}

	// biome-ignore lint/suspicious/noThenProperty: a tween can be awaited
	then<A = void, B = never>(
		onCompleted?: (() => A | PromiseLike<A>) | null,
		onFailed?: ((reason: unknown) => B | PromiseLike<B>) | null,
	): Promise<A | B> {
		return this.promise.then(onCompleted, onFailed);
	}
}

function collectProperties(options: TweenOptions): Record<string, unknown> {
	const direct = Object.entries(options).filter(([key]) => !reservedKeys.has(key));
	return { ...options.properties, ...Object.fromEntries(direct) };
}

const isTweenProperty = (entry: unknown): entry is TweenProperty =>
	typeof entry === "object" && entry !== null && ("value" in entry || "to" in entry);

interface Track {
	endFrame: number;
	animation?: Animation;
}

/** The animation of one property; nothing when there is nothing to do, or no such property. */
function createTrack(target: object, path: string, entry: unknown, duration: number, options: TweenOptions): Track | undefined {
	if (entry === null || entry === undefined) {
		return undefined;
	}
	const present = GetPropertyByPath(target, path);
	const dataType = getAnimationTypeForObject(present);
	if (present === null || present === undefined || dataType === null) {
		console.warn(`Can't create tween for animated property "${path}" on target `, target, ": the property doesn't exist.");
		return undefined;
	}

	const own: TweenProperty = isTweenProperty(entry) ? entry : { value: entry };
	const delay = (options.delay ?? 0) + (own.delay ?? 0);
	const endFrame = framesPerSecond * ((own.duration ?? duration) + delay);
	const end = own.value ?? own.to;
	const start = copyOf(own.from ?? present);
	if (!options.noOptimize && delay === 0 && areEqual(end, start)) {
		return undefined;
	}
	if (endFrame === 0) {
		SetPropertyByPath(target, path, copyOf(end));
		return { endFrame };
	}
	SetPropertyByPath(target, path, copyOf(start));

	const animation = new Animation(path, path, framesPerSecond, dataType, Animation.ANIMATIONLOOPMODE_RELATIVE);
	const keys = [
		{ frame: framesPerSecond * delay, value: start },
		{ frame: endFrame, value: end },
	];
	animation.setKeys(delay === 0 ? keys : [{ frame: 0, value: start }, ...keys]);

	const easing = own.easing ?? options.easing ?? Tween.DefaultEasing;
	if (easing) {
		if (easing.mode !== undefined) {
			easing.type.setEasingMode(easing.mode);
		}
		animation.setEasingFunction(easing.type);
	}
	return { endFrame, animation };
}
