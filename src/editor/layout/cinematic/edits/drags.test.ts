import { AnimationGroup, type PlainRecord } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../../../tests/support/selecting-editor.ts";
import { clearUndoRedo, undo } from "../../../../tools/undoredo.ts";
import type { Editor } from "../../../main.tsx";
import { CinematicSession } from "../session.ts";
import { KeysMove } from "./drags.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

beforeEach(() => clearUndoRedo());

const key = (frame: number, value: unknown) => ({ type: "key", frame, value });

function openFilm(tracks: PlainRecord[]) {
	const window = createSelectingEditor();
	new AnimationGroup("Walk", window.scene);
	const session = new CinematicSession(window.editor as unknown as Editor); // of which it uses viewport and console
	session.open();
	session.take({ tracks: structuredClone(tracks) });
	return { ...window, session };
}

/** Drags the key at a frame and all that come later. */
function moveAllFrom(session: CinematicSession, frame: number, frames: number): void {
	const keys = session.cinematic.tracks.flatMap(({ animationGroups = [] }) => animationGroups);
	const move = new KeysMove(session, keys.find((key) => key.frame === frame)!, true);
	move.move(frames);
	move.finish();
}

test("with all later keys go the fades of weight and loudness", () => {
	const walk = { type: "group", frame: 60, speed: 1, startFrame: 0, endFrame: 60 };
	const { session } = openFilm([
		{ animationGroup: "Walk", animationGroups: [walk], animationGroupWeight: [key(0, 0), key(60, 0), key(120, 1)] },
		{ sounds: [], soundVolume: [key(30, 1), key(90, 0)] },
	]);
	const readFrames = () =>
		session
			.collect()
			.tracks.map(({ animationGroupWeight = [], soundVolume = [] }: PlainRecord) =>
				[...animationGroupWeight, ...soundVolume].map(({ frame }) => frame),
			);
	const before = readFrames();
	moveAllFrom(session, 60, 15);
	expect(readFrames()).toEqual([
		[0, 75, 135],
		[30, 105],
	]);
	undo();
	expect(readFrames()).toEqual(before);
	session.close();
});
