import type { AnimationGroup, Scene, SoundPlayOptions, SoundTime, Vector3 } from "korvale";

// A cinematic as it is edited and played. Its timeline has 60 frames per second.

/** Tangents have the value's type, in value units per frame. Missing ones are flat. */
export interface CinematicValue {
	frame: number;
	value: unknown;
	inTangent?: unknown;
	outTangent?: unknown;
}

export interface CinematicKey extends CinematicValue {
	type: "key";
}

/** The value jumps from `key1` to `key2`. Both have the same frame. */
export interface CinematicKeyCut {
	type: "cut";
	key1: CinematicValue;
	key2: CinematicValue;
}

export type CinematicValueKey = CinematicKey | CinematicKeyCut;

/** Plays a part of an animation group. */
export interface CinematicGroup {
	type: "group";
	frame: number;
	/** Negative: backwards. */
	speed: number;
	/** Frames of the group itself. */
	startFrame: number;
	endFrame: number;
	/** How often it is repeated after the first time. */
	repeatCount?: number;
}

/** Plays a part of a sound. */
export interface CinematicSound {
	type: "sound";
	frame: number;
	speed: number;
	/** Frames of the sound, at the cinematic's `framesPerSecond`. */
	startFrame: number;
	endFrame: number;
}

export type CinematicEventData =
	| { type: "event"; eventName: string }
	| { type: "set-enabled"; value: boolean; node?: EnabledObject | null }
	| { type: "apply-impulse"; radius: number; mesh?: CinematicObject | null; force: Vector3; contactPoint: Vector3 };

export interface CinematicKeyEvent {
	type: "event";
	frame: number;
	data?: CinematicEventData;
}

export type AnyCinematicKey = CinematicValueKey | CinematicGroup | CinematicSound | CinematicKeyEvent;

/** Objects to which files refer by id. */
export interface CinematicObject {
	id: string;
	name: string;
}

/** Objects that can be enabled and disabled. */
export interface EnabledObject extends CinematicObject {
	isEnabled(checkAncestors?: boolean): boolean;
	setEnabled(isEnabled: boolean): void;
}

/** A sound node in the editor, the sound itself in games. */
export interface PlayableSound {
	volume: number;
	play(options?: SoundPlayOptions): void;
	/** Keeps the current playback in sync with the cinematic. */
	keepInStep?(scene: Scene, getTime: () => SoundTime): void;
	stop(): void;
}

/** Which of these lists a track has shows what it animates. */
export interface CinematicTrack {
	/** The object with the animated property: a node, a particle system or a camera effect. */
	node?: object | null;
	propertyPath?: string;
	/** The object is the scene's current effect of this kind. */
	defaultRenderingPipeline?: boolean;
	volumetricLightScattering?: boolean;
	keyFrameAnimations?: CinematicValueKey[];

	animationGroup?: AnimationGroup | null;
	animationGroups?: CinematicGroup[];
	animationGroupWeight?: CinematicValueKey[];

	sound?: PlayableSound | null;
	sounds?: CinematicSound[];
	soundVolume?: CinematicValueKey[];

	keyFrameEvents?: CinematicKeyEvent[];
}

export interface Cinematic {
	name: string;
	/** For sounds: frames of the cinematic per second of sound. */
	framesPerSecond: number;
	/** Frames per second when it is played in the editor or rendered to a video. */
	outputFramesPerSecond: number;
	tracks: CinematicTrack[];
}
