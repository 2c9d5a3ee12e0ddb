import type {
	AnyCinematicKey,
	CinematicGroup,
	CinematicKey,
	CinematicKeyCut,
	CinematicKeyEvent,
	CinematicSound,
	CinematicValue,
} from "./types.ts";

const ofType =
	<K extends AnyCinematicKey>(type: K["type"]) =>
	(key: { type?: unknown }): key is K =>
		key.type === type;

export const isCinematicKey = ofType<CinematicKey>("key");
export const isCinematicKeyCut = ofType<CinematicKeyCut>("cut");
export const isCinematicSound = ofType<CinematicSound>("sound");
export const isCinematicGroup = ofType<CinematicGroup>("group");
export const isCinematicKeyEvent = ofType<CinematicKeyEvent>("event");

export const getCinematicKeyFrame = (key: AnyCinematicKey): number => (isCinematicKeyCut(key) ? key.key1.frame : key.frame);

/** The values of a key. A cut has two: one for the time before it and one for the time after it. */
export const getCinematicValues = (key: CinematicKey | CinematicKeyCut): CinematicValue[] =>
	isCinematicKeyCut(key) ? [key.key1, key.key2] : [key];

/** For how many of the cinematic's frames it plays. */
export const getCinematicGroupLength = ({ startFrame, endFrame, repeatCount = 0, speed }: CinematicGroup): number =>
	speed === 0 ? 0 : (Math.abs(endFrame - startFrame) * (repeatCount + 1)) / Math.abs(speed);

export const getCinematicSoundLength = ({ startFrame, endFrame }: CinematicSound): number => Math.max(0, endFrame - startFrame);
