import type { CinematicTrack } from "korvale-editor-tools";

const nameOf = (object: object | null | undefined): string => (object as { name?: string } | null | undefined)?.name ?? "";

export function isTrackInFilter(track: CinematicTrack, filter: string): boolean {
	const searched = filter.toLowerCase();
	const texts = [
		track.keyFrameEvents && "events",
		nameOf(track.node),
		track.propertyPath,
		nameOf(track.animationGroup),
		nameOf(track.sound),
	];
	return searched === "" || texts.some((text) => text?.toLowerCase().includes(searched));
}
