import type { CinematicTrack } from "korvale-editor-tools";
import type { StepSource } from "../../../../tools/undoredo.ts";
import { runListedEdit } from "../../../edits/edit.ts";
import type { CinematicSession } from "../session.ts";

// All edits of a cinematic go through here. Each is one undo step of the window, which is skipped once the tab is closed.

export interface CinematicEdit {
	redo(): void;
	undo(): void;
}

/** `show` shows the edited cinematic in the scene. */
export function editCinematic(session: CinematicSession, edit: CinematicEdit, show?: () => void): void {
	session.stop();
	runListedEdit({ objects: [session.cinematic], isAside: true, ...makeSteps(session, edit, show) });
}

/** Puts a value into a key. What was set by hand for it is the cinematic's from then on, and no longer the scene's. */
export function keepPose(session: CinematicSession, object: object, path: string, edit: CinematicEdit): void {
	const pose = session.preview.findPose(object, path);
	if (!pose) {
		editCinematic(session, edit);
		return;
	}
	const { redo, undo, source } = makeSteps(session, edit);
	runListedEdit({
		objects: [object, session.cinematic],
		redo() {
			redo();
			pose.leave();
		},
		undo() {
			pose.bringBack();
			undo();
		},
		source,
	});
}

export function makeSteps(
	session: CinematicSession,
	{ redo, undo }: CinematicEdit,
	show = () => session.refreshPreview(),
): CinematicEdit & { source: StepSource } {
	const { source } = session;
	const step = (run: () => void) => () => {
		if (!source.isOver) {
			run();
			session.change();
			show();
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
