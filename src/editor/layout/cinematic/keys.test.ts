/*
 * Checks when the two volume keys that are suggested for a track with sounds enter its own list,
 * and when they leave it again.
 */
import type { CinematicKey, CinematicTrack } from "korvale-editor-tools";
import { expect, test } from "vitest";
import { getCurve, settleOffer } from "./keys.ts";

test("offered keys of a volume belong to the cinematic while they differ from the offer", () => {
	const sounds = [{ type: "sound" as const, frame: 10, speed: 1, startFrame: 0, endFrame: 90 }];
	const track: CinematicTrack = { sounds, soundVolume: [] };
	// The sound starts at frame 10 and plays up to its frame 90, so the second key is offered at
	// 100.
	const [first, last] = getCurve(track)!.keys as [CinematicKey, CinematicKey];
	expect([first, last]).toMatchObject([
		{ frame: 0, value: 1 },
		{ frame: 100, value: 1 },
	]);
	expect(track.soundVolume).toEqual([]);

	last.value = 0.5;
	settleOffer(track, last);
	expect(track.soundVolume).toEqual([first, last]);
	last.value = 1;
	settleOffer(track, last);
	expect(track.soundVolume).toEqual([]);

	// With a third key the list is no longer the offered one, so settling must leave it alone.
	const added: CinematicKey = { type: "key", frame: 50, value: 0 };
	track.soundVolume = [first, added, last];
	last.value = 0.5;
	settleOffer(track, last);
	expect(track.soundVolume).toEqual([first, added, last]);
});
