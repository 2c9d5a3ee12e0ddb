/*
 * Matches a track against a search text, ignoring case.
 */
import type { CinematicTrack } from "korvale-editor-tools";
import { nameOf } from "./target.ts";

export function isTrackInFilter(track: CinematicTrack, filter: string): boolean {
	const searched = filter.toLowerCase();
	const texts = [
		track.keyFrameEvents && "events",
		nameOf(track.node),
		track.propertyPath,
		nameOf(track.animationGroup),
		nameOf(track.sound),
	];
	// One matching text is enough; an empty filter lets even a track without texts through.
	return searched === "" || texts.some((text) => text?.toLowerCase().includes(searched));
}
