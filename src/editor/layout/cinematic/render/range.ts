import type { CinematicSession } from "../session.ts";

/** The values that the user has typed; all others follow from the length of the cinematic. */
export interface TypedRange {
	from?: number;
	to?: number;
}

/** What each tab has asked for last. */
const ranges = new WeakMap<CinematicSession, TypedRange>();

/** If the cinematic has become shorter, numbers beyond its end are ignored. */
export function getTypedRange(session: CinematicSession, last: number): TypedRange {
	const { from = 0, to = 0 } = ranges.get(session) ?? {};
	const range = { ...(from > 0 && from <= last && { from }), ...(to > 0 && to <= last && { to }) };
	ranges.set(session, range);
	return range;
}

/** The first frame of the video, and the one after the last. */
export function toFrames(range: TypedRange, last: number) {
	const { from, to } = { from: 0, to: last, ...range };
	return from < to ? { from, to } : { from: 0, to: last };
}
