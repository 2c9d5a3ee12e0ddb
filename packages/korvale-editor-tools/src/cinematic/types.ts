import type { AnimationGroup, Scene, SoundPlayOptions, SoundTime, Vector3 } from "korvale";

// A cinematic as it is edited and played. Frames are those of a timeline with sixty of them a second.

/** Tangents are of the value's type, in value units per frame. A missing one is flat. */
export interface CinematicValue {
	frame: number;
	value: unknown;
	inTangent?: unknown;
	outTangent?: unknown;
}

export interface CinematicKey extends CinematicValue {
	type: "key";
}

/** The value jumps from the first half to the second. Both stand on the same frame. */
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
	/** Of the group's own frames. */
	startFrame: number;
	endFrame: number;
	/** Rounds after the first one. */
	repeatCount?: number;
}

/** Plays a part of a sound. */
export interface CinematicSound {
	type: "sound";
	frame: number;
	speed: number;
	/** Counted in the sound, at the cinematic's `framesPerSecond`. */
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

/** What files know by its id. */
export interface CinematicObject {
	id: string;
	name: string;
}

/** What can be switched off. */
export interface EnabledObject extends CinematicObject {
	isEnabled(checkAncestors?: boolean): boolean;
	setEnabled(isEnabled: boolean): void;
}

/** The editor has sound nodes, games the sounds themselves. */
export interface PlayableSound {
	volume: number;
	play(options?: SoundPlayOptions): void;
	/** Keeps what plays now in sync with the cinematic. */
	keepInStep?(scene: Scene, getTime: () => SoundTime): void;
	stop(): void;
}

/** The list that a track holds says what it animates. */
export interface CinematicTrack {
	/** The object whose property it animates: a node, a particle system, an effect of the camera. */
	node?: object | null;
	propertyPath?: string;
	/** The object is this effect of the scene, whichever it is at present. */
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
	/** Of the sounds: how many of the cinematic's frames one second of them has. */
	framesPerSecond: number;
	/** Of the rendered frames, while it plays in the editor and as a video. */
	outputFramesPerSecond: number;
	tracks: CinematicTrack[];
}
