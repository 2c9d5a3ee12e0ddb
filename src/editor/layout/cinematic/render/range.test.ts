/*
 * Follows one session through cinematics of changing length. The steps build on each other, since
 * the typed range is remembered for each session.
 */
import { expect, test } from "vitest";
import type { CinematicSession } from "../session.ts";
import { getTypedRange, toFrames } from "./range.ts";

test("default frames follow the length of the cinematic, typed ones stay as long as the cinematic has them", () => {
	const session = {} as CinematicSession; // only who it is counts
	const open = (last: number) => {
		const range = getTypedRange(session, last);
		return { range, frames: () => toFrames(range, last) };
	};
	expect(open(100).frames()).toEqual({ from: 0, to: 100 });
	const { range, frames } = open(300);
	expect(frames()).toEqual({ from: 0, to: 300 });
	range.to = 200;
	range.from = 50;
	expect(open(400).frames()).toEqual({ from: 50, to: 200 });
	expect(open(120).frames()).toEqual({ from: 50, to: 120 });
	// At length 120 the typed end of 200 was forgotten, so it doesn't come back here.
	expect(open(400).frames()).toEqual({ from: 50, to: 400 });
});
