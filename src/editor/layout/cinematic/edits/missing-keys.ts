import type { PlainRecord } from "korvale";
import type { AnyCinematicKey } from "korvale-editor-tools";
import { isRecord } from "../../../../kinds/files/unread-values.ts";
import type { CinematicDocument, StoredTrack } from "../document.ts";
import { getKeyFrame, setKeyFrame } from "../keys.ts";
import type { CinematicEdit } from "./edit.ts";

/**
 * Moves the keys of properties that the scene lacks at present, such as those of an effect that this camera doesn't have: they
 * only exist in the records of the file. Undo and redo also work after these keys were loaded.
 */
export function moveMissingKeys(document: CinematicDocument, toFrame: (frame: number) => number): CinematicEdit {
	const { tracks, stored } = document.unread;
	const edits = [...tracks.map(({ kept }) => kept), ...stored.values()]
		.filter(({ record, missing }) => missing.includes("keyFrameAnimations") && Array.isArray(record?.keyFrameAnimations))
		.map((kept) => moveStoredKeys(document, kept, toFrame));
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

function moveStoredKeys({ unread: { stored } }: CinematicDocument, kept: StoredTrack, toFrame: (frame: number) => number): CinematicEdit {
	const before = kept.record;
	const frames = before.keyFrameAnimations.filter(isKey).map((key: AnyCinematicKey) => [getKeyFrame(key), toFrame(getKeyFrame(key))]);
	const after = { ...before, keyFrameAnimations: moveKeys(structuredClone(before.keyFrameAnimations), frames) };
	const write = (record: PlainRecord, moved: Frames) => () => {
		if (!kept.missing.includes("keyFrameAnimations")) {
			const [track] = [...stored].find(([, other]) => other === kept)!; // it was read
			if (track.propertyPath !== record.propertyPath) {
				return;
			}
			moveKeys(track.keyFrameAnimations ?? [], moved);
		}
		kept.record = record;
		// The stored comparison must move along, or the track would count as edited.
		if (kept.written) {
			const written: PlainRecord = JSON.parse(kept.written);
			moveKeys(written.keyFrameAnimations ?? [], moved);
			kept.written = JSON.stringify(written);
		}
	};
	return {
		redo: write(after, frames),
		undo: write(
			before,
			frames.map(([from, to]: Frames[number]) => [to, from]),
		),
	};
}

/** Keys that were made of the same record are in the same order. */
function moveKeys(keys: unknown[], frames: Frames): unknown[] {
	const left = [...frames];
	for (const key of keys.filter(isKey)) {
		const index = left.findIndex(([from]) => from === getKeyFrame(key));
		if (index >= 0) {
			setKeyFrame(key, left.splice(index, 1)[0]![1]);
		}
	}
	return keys.every(isKey) ? keys.sort((a, b) => getKeyFrame(a) - getKeyFrame(b)) : keys;
}
