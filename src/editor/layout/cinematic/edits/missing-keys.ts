import type { PlainRecord } from "korvale";
import type { AnyCinematicKey } from "korvale-editor-tools";
import { isRecord } from "../../../../kinds/files/unread-values.ts";
import type { CinematicDocument, StoredTrack } from "../document.ts";
import { getKeyFrame, setKeyFrame, sortKeys } from "../keys.ts";
import type { CinematicEdit } from "./edit.ts";

/**
 * Moves the keys of properties that the scene lacks at present, such as those of an effect that this camera doesn't have: only the
 * records of the file hold them. Undo and redo also find them where they were read since.
 */
export function moveMissingKeys(film: CinematicDocument, toFrame: (frame: number) => number): CinematicEdit {
	const { tracks, stored } = film.unread;
	const edits = [...tracks.map(({ kept }) => kept), ...stored.values()]
		.filter(({ record, missing }) => missing.includes("keyFrameAnimations") && Array.isArray(record?.keyFrameAnimations))
		.map((kept) => moveStoredKeys(film, kept, toFrame));
	const run = (step: keyof CinematicEdit) => () => {
		for (const edit of edits) {
			edit[step]();
		}
	};
	return { redo: run("redo"), undo: run("undo") };
}

/** Files may hold anything. */
const isKey = (key: unknown): key is AnyCinematicKey =>
	isRecord(key) &&
	(key.type === "cut" ? isRecord(key.key1) && isRecord(key.key2) : true) &&
	Number.isFinite(getKeyFrame(key as AnyCinematicKey));

type Frames = readonly (readonly [from: number, to: number])[];

function moveStoredKeys({ unread }: CinematicDocument, kept: StoredTrack, toFrame: (frame: number) => number): CinematicEdit {
	const before = kept.record;
	const keys: unknown[] = structuredClone(before.keyFrameAnimations);
	const frames = keys.filter(isKey).map((key) => {
		const from = getKeyFrame(key);
		setKeyFrame(key, toFrame(from));
		return [from, getKeyFrame(key)] as const;
	});
	if (keys.every(isKey)) {
		keys.sort((a, b) => getKeyFrame(a) - getKeyFrame(b));
	}
	const write = (record: PlainRecord, moved: Frames) => () => {
		if (!kept.missing.includes("keyFrameAnimations")) {
			moveReadKeys(unread.stored, kept, moved);
			return;
		}
		kept.record = record;
		// A track of which only the keys are missing: it goes on saying what its record says.
		kept.written &&= JSON.stringify({ ...JSON.parse(kept.written), keyFrameAnimations: record.keyFrameAnimations });
	};
	return {
		redo: write({ ...before, keyFrameAnimations: keys }, frames),
		undo: write(
			before,
			frames.map(([from, to]) => [to, from]),
		),
	};
}

/** Those that were made of the records are in the same order. */
function moveReadKeys(stored: CinematicDocument["unread"]["stored"], kept: StoredTrack, frames: Frames): void {
	const [track] = [...stored].find(([, other]) => other === kept)!; // it was read
	if (track.propertyPath !== kept.record.propertyPath) {
		return;
	}
	const left = [...frames];
	for (const key of track.keyFrameAnimations ?? []) {
		const index = left.findIndex(([from]) => from === getKeyFrame(key));
		if (index >= 0) {
			setKeyFrame(key, left.splice(index, 1)[0]![1]);
		}
	}
	sortKeys([track]);
}
