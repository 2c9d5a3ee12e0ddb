import type { CinematicTrack } from "korvale-editor-tools";
import type { StepSource } from "../../../../tools/undoredo.ts";
import { runListedEdit } from "../../../edits/edit.ts";
import type { CinematicSession } from "../session.ts";

// All edits of a cinematic go through here. Each is one undo step of the window, which is skipped once the tab is closed.

export interface CinematicEdit {
	redo(): void;
	undo(): void;
}

/** Whether the scene must show the cinematic again: after the edit as well as after its undo and redo, or only after those. */
type Shows = "never" | "always" | "afterwards";

export function editCinematic(session: CinematicSession, edit: CinematicEdit, shows: Shows = "never"): void {
	let isShown = shows === "always";
	session.stop();
	runListedEdit({ objects: [session.cinematic], isAside: true, ...makeSteps(session, edit, () => isShown) });
	isShown = shows !== "never";
}

export function makeSteps(
	session: CinematicSession,
	{ redo, undo }: CinematicEdit,
	isShown = () => false,
): CinematicEdit & { source: StepSource } {
	const { source } = session;
	const step = (run: () => void) => () => {
		if (!source.isOver) {
			const { length } = session.cinematic.tracks;
			run();
			session.change();
			if (isShown()) {
				session.updateTracksAtCurrentTime();
			} else if (session.cinematic.tracks.length < length) {
				session.refreshPreview();
			}
		}
	};
	return { redo: step(redo), undo: step(undo), source };
}

/** Changes fields of a track. Undo restores the same objects. */
export function editTrack(session: CinematicSession, track: CinematicTrack, change: Partial<CinematicTrack>): void {
	const names = Object.keys(change) as (keyof CinematicTrack)[];
	const before = Object.fromEntries(names.map((name) => [name, track[name]]));
	editCinematic(session, { redo: () => Object.assign(track, change), undo: () => Object.assign(track, before) });
}
