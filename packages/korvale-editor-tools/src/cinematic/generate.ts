import {
	Animation,
	type AnimationEvent,
	AnimationGroup,
	ArcRotateCamera,
	type Node,
	Observable,
	type Scene,
	type SoundTime,
	TransformNode,
	Vector3,
} from "korvale";
import { films } from "./films.ts";
import { GroupsAnimation } from "./groups-animation.ts";
import { getCinematicGroupLength, getCinematicKeyFrame, getCinematicSoundLength, isCinematicKeyCut } from "./keys.ts";
import { getCinematicTarget, getCinematicValueType } from "./read.ts";
import { createTrackAnimation, toAnimationKeys } from "./track-animation.ts";
import type { Cinematic, CinematicEventData, CinematicSound, CinematicTrack, PlayableSound } from "./types.ts";

/** The last frame on which anything happens. */
export function getLastCinematicFrame({ tracks }: Cinematic): number {
	const ends = tracks.flatMap(({ keyFrameAnimations = [], keyFrameEvents = [], animationGroups = [], sounds = [] }) => [
		...[...keyFrameAnimations, ...keyFrameEvents].map(getCinematicKeyFrame),
		...animationGroups.map((key) => key.frame + getCinematicGroupLength(key)),
		...sounds.map((key) => key.frame + getCinematicSoundLength(key)),
	]);
	return ends.reduce((last, end) => Math.max(last, end), 0);
}

const orbit = ["alpha", "beta", "radius"] as const;

/** A camera turns to its target from where it stands, and an orbiting one computes angles and radius anew when its target moves. */
function getOrder({ propertyPath = "" }: CinematicTrack): number {
	const name = propertyPath.split(".")[0]!;
	return name === "position" ? 0 : orbit.some((last) => last === name) ? 2 : 1;
}

interface TargetedGroups {
	animation: GroupsAnimation;
	target: object;
}

/** One for each property that animation groups of the scene change in this cinematic. */
function makeGroupsAnimations({ tracks }: Cinematic): TargetedGroups[] {
	const made = new Map<object, Map<string, TargetedGroups>>();
	for (const track of tracks.filter(({ animationGroup, animationGroups }) => animationGroup && animationGroups?.length)) {
		for (const { animation, target } of track.animationGroup!.targetedAnimations) {
			const paths = made.get(target) ?? new Map<string, TargetedGroups>();
			made.set(target, paths);
			const { targetProperty: path, dataType } = animation;
			const joint = paths.get(path) ?? { animation: new GroupsAnimation(target, path, dataType), target };
			paths.set(path, joint);
			joint.animation.add(animation, track);
		}
	}
	return [...made.values()].flatMap((paths) => [...paths.values()]);
}

/**
 * A cinematic as an animation group. `goToFrame` only shows a frame, while playing also triggers sounds and events. Animation
 * groups of the scene are evaluated by the cinematic, and never started themselves.
 */
export class CinematicAnimationGroup extends AnimationGroup {
	/** Notified with the name of each event when its frame is reached. */
	readonly onEventObservable = new Observable<string>();

	private readonly _sounds = new Set<PlayableSound>();
	private readonly _moved = new Map<CinematicTrack, Animation[]>();
	private readonly _groupsAnimations: readonly TargetedGroups[];
	private _isSeeking = false;
	/**
	 * This object is animated as the cinematic's clock. `isDisposed` is set with the cinematic, so that code which restores
	 * animated values doesn't keep it for ever.
	 */
	private readonly _hand = { frame: 0, isDisposed: false };

	constructor(cinematic: Cinematic, scene: Scene, ignoreSounds: boolean) {
		super(cinematic.name ?? "", scene);
		films.add(this);
		this.doNotSerialize = true;
		const events = cinematic.tracks.flatMap((track) => this._getEvents(track, cinematic, ignoreSounds));
		const clock = new Animation("frame", "frame", 60, Animation.ANIMATIONTYPE_FLOAT);
		const last = getLastCinematicFrame(cinematic);
		clock.setKeys([0, last].map((frame) => ({ frame, value: frame })));
		clock.events = events.sort((a, b) => a.frame - b.frame);
		this.addTargetedAnimation(clock, this._hand);
		this._groupsAnimations = makeGroupsAnimations(cinematic);
		for (const { animation, target } of this._groupsAnimations) {
			this.addTargetedAnimation(animation.pauses, target);
		}
		for (const track of cinematic.tracks.toSorted((a, b) => getOrder(a) - getOrder(b))) {
			this._animateProperty(track);
			if (!ignoreSounds && track.sound && track.soundVolume?.length) {
				this._animate(track, track.sound, createTrackAnimation("volume", Animation.ANIMATIONTYPE_FLOAT, track.soundVolume));
			}
		}
		this._holdOrbits();
		for (const { animation, target } of this._groupsAnimations) {
			this.addTargetedAnimation(animation, target);
		}
		this.from = 0;
		this.to = last;
	}

	private _animate(track: CinematicTrack, target: object, animation: Animation): void {
		this._moved.set(track, [...(this._moved.get(track) ?? []), animation]);
		this.addTargetedAnimation(animation, target);
	}

	private _animateProperty(track: CinematicTrack): void {
		const { propertyPath, keyFrameAnimations: keys } = track;
		const target = getCinematicTarget(track);
		if (!target || !propertyPath || !keys?.length) {
			return;
		}
		const type = getCinematicValueType(target, propertyPath);
		const first = keys[0]!;
		// The property may have another type by now. A value of the previous one would break the object.
		if (type !== null && type === getCinematicValueType("key1" in first ? first.key1 : first, "value")) {
			this._animate(track, target, createTrackAnimation(propertyPath, type, keys));
		}
	}

	/** If an orbiting camera moves its target and some of its angles or radius, the others stay as they are. */
	private _holdOrbits(): void {
		for (const camera of new Set(this.targetedAnimations.map(({ target }) => target))) {
			const own = this.targetedAnimations.filter(({ target }) => target === camera);
			const names = new Set(own.map(({ animation }) => animation.targetProperty.split(".")[0]));
			if (camera instanceof ArcRotateCamera && names.has("target") && orbit.some((name) => names.has(name))) {
				camera.getWorldMatrix(); // computes them
				for (const name of orbit.filter((name) => !names.has(name))) {
					const keys = [{ type: "key" as const, frame: 0, value: camera[name] }];
					this.addTargetedAnimation(createTrackAnimation(name, Animation.ANIMATIONTYPE_FLOAT, keys), camera);
				}
			}
		}
	}

	private _getEvents(track: CinematicTrack, { framesPerSecond }: Cinematic, ignoreSounds: boolean): AnimationEvent[] {
		const { sound, sounds = [], keyFrameEvents = [], keyFrameAnimations = [] } = track;
		const heard = sound && !ignoreSounds ? sounds : [];
		return [
			...heard.map((key) => ({
				frame: key.frame,
				end: key.frame + getCinematicSoundLength(key),
				action: (frame: number) => this._playSound(sound!, key, frame - key.frame, framesPerSecond || 60),
			})),
			...keyFrameEvents.map(({ frame, data }) => ({ frame, action: () => data && this._apply(data) })),
			...keyFrameAnimations
				.filter(isCinematicKeyCut)
				.map(({ key2 }) => ({ frame: key2.frame, action: () => this._cut(getCinematicTarget(track)) })),
		];
	}

	/** Cuts of a camera, or of what carries it, begin another shot. */
	private _cut(target: object | null): void {
		for (const camera of this.getScene().cameras) {
			if (camera === target || camera.isDescendantOf(target as Node)) {
				camera.cut();
			}
		}
	}

	private _playSound(sound: PlayableSound, key: CinematicSound, elapsed: number, rate: number): void {
		const left = getCinematicSoundLength(key) - elapsed;
		if (left > 0 && this.speedRatio > 0) {
			this._sounds.add(sound);
			const startOffset = (key.startFrame + elapsed) / rate;
			const start = key.frame + elapsed;
			sound.play({ startOffset, duration: left / rate });
			sound.keepInStep?.(this.getScene(), () => this._getSoundTime(startOffset, start, start + left));
		}
	}

	/** A sound is always played at normal speed. If the cinematic has another speed, they aren't kept in sync; speed 0 is a pause. */
	private _getSoundTime(startOffset: number, start: number, end: number): SoundTime {
		const { isStill, isUnseen, animationsEnabled, useConstantAnimationDeltaTime } = this.getScene();
		const { frame } = this._hand;
		const isHeld = this.speedRatio === 0;
		if (!this.isPlaying || (this.speedRatio !== 1 && !isHeld) || useConstantAnimationDeltaTime || frame < start || frame >= end) {
			return undefined;
		}
		return isHeld || isStill || isUnseen || !animationsEnabled ? null : startOffset + (frame - start) / 60;
	}

	private _apply(data: CinematicEventData): void {
		switch (data.type) {
			case "event":
				this.onEventObservable.notify(data.eventName);
				break;
			case "set-enabled":
				data.node?.setEnabled?.(data.value);
				break;
			case "apply-impulse":
				this._push(data);
		}
	}

	private _push({ mesh, radius, force, contactPoint }: CinematicEventData & { type: "apply-impulse" }): void {
		const scene = this.getScene();
		const isNear = (node: TransformNode) => radius === 0 || Vector3.Distance(node.getAbsolutePosition(), contactPoint) <= radius;
		const chosen = mesh as unknown as TransformNode | null | undefined; // only such nodes can have physics bodies
		// The bodies of a model are on its parts.
		const pushed = chosen
			? chosen.physicsBody
				? [chosen]
				: ((chosen.getDescendants?.() as TransformNode[] | undefined) ?? [])
			: [...scene.meshes, ...scene.transformNodes].filter(isNear);
		for (const { physicsBody } of pushed) {
			physicsBody?.applyImpulse(force, contactPoint);
		}
	}

	/** Applies changed keys of a track. Returns false when the cinematic has to be generated again. */
	renew(track: CinematicTrack): boolean {
		const animations = this._moved.get(track);
		const keys = track.keyFrameAnimations ?? track.soundVolume;
		if (animations?.length !== 1 || !keys?.length || (track.keyFrameAnimations && track.soundVolume?.length)) {
			return false;
		}
		animations[0]!.setKeys(toAnimationKeys(keys));
		return true;
	}

	private _quieten(): void {
		for (const sound of this._sounds) {
			sound.stop();
		}
		this._sounds.clear();
	}

	/** A node ignores its angles while it has a quaternion, as imported ones do. */
	private _turnByAngles(): void {
		const isAnimated = (target: object, name: string) =>
			this.targetedAnimations.some((other) => other.target === target && other.animation.targetProperty.split(".")[0] === name);
		for (const target of new Set(this.targetedAnimations.map(({ target }) => target))) {
			const isTurned = isAnimated(target, "rotation") && !isAnimated(target, "rotationQuaternion");
			if (target instanceof TransformNode && target.rotationQuaternion && isTurned) {
				target.rotation.copyFrom(target.rotationQuaternion.toEulerAngles());
				target.rotationQuaternion = null;
			}
		}
	}

	/** Another camera may be active by now, with effects of its own. */
	private _findEffects(): void {
		for (const [track, animations] of this._moved) {
			const effect = track.defaultRenderingPipeline || track.volumetricLightScattering ? getCinematicTarget(track) : null;
			for (const targeted of effect ? this.targetedAnimations : []) {
				targeted.target = animations.includes(targeted.animation) ? effect! : targeted.target;
			}
		}
	}

	override start(loop?: boolean, speedRatio?: number, from?: number, to?: number): this {
		this._quieten();
		this._findEffects();
		this._turnByAngles();
		for (const { animation } of this._groupsAnimations) {
			animation.isPlaying = !this._isSeeking;
			if (!this._isSeeking) {
				animation.takeRest();
			}
		}
		return super.start(loop, speedRatio, from, to);
	}

	override goToFrame(frame: number): this {
		this._quieten();
		this._isSeeking = true;
		const modes = this._groupsAnimations.map(({ animation }) => animation.isPlaying);
		for (const { animation } of this._groupsAnimations) {
			animation.isPlaying = false;
			animation.clearRest(frame);
		}
		super.goToFrame(frame);
		for (const [index, { animation }] of this._groupsAnimations.entries()) {
			animation.isPlaying = modes[index]!;
		}
		this._isSeeking = false;
		return this;
	}

	override pause(): this {
		this._quieten();
		return super.pause();
	}

	override stop(): this {
		this._quieten();
		return super.stop();
	}

	override dispose(): void {
		this._quieten();
		this._hand.isDisposed = true;
		this.onEventObservable.clear();
		super.dispose();
	}
}

/** Makes a cinematic playable: `generateCinematicAnimationGroup(this.intro, scene).play()`. */
export function generateCinematicAnimationGroup(
	cinematic: Cinematic,
	scene: Scene,
	{ ignoreSounds = false }: { ignoreSounds?: boolean } = {},
): CinematicAnimationGroup {
	return new CinematicAnimationGroup(cinematic, scene, ignoreSounds);
}
