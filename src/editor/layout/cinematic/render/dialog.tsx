import { getLastCinematicFrame } from "korvale-editor-tools";
import { AlertDialogAction, AlertDialogCancel } from "../../../../ui/alert-dialog.tsx";
import { showAlert } from "../../../../ui/dialog.tsx";
import { openLayer } from "../../../../ui/show-dialog.tsx";
import type { Row } from "../../../fields/row-kinds.ts";
import { Rows } from "../../../fields/rows.tsx";
import type { CinematicSession } from "../session.ts";
import { isHinderedByGame, type RenderType, renderFilm } from "./render.tsx";

interface Range {
	from: number;
	to: number;
}

/** What each tab has asked for last. */
const ranges = new WeakMap<CinematicSession, Range>();

const getRows = (last: number): Row<Range, null>[] => [
	{ kind: "number", label: "Start frame", property: "from", min: 0, max: last, step: 1, noUndoRedo: true },
	{ kind: "number", label: "End frame", property: "to", min: 0, max: last, step: 1, noUndoRedo: true },
];

export function openRenderDialog(session: CinematicSession, type: RenderType): void {
	if (isHinderedByGame()) {
		return;
	}
	session.stop();
	const last = Math.ceil(getLastCinematicFrame(session.cinematic));
	if (last === 0) {
		showAlert("Render cinematic", "The cinematic has no frames to render. Add keys to its tracks first.");
		return;
	}
	const range = ranges.get(session) ?? { from: 0, to: 0 };
	ranges.set(session, range);
	range.from = Math.min(range.from, last);
	range.to = range.to === 0 ? last : Math.min(range.to, last);
	openLayer(({ close }) => ({
		title: "Render cinematic",
		asChild: true,
		body: (
			<div className="flex w-80 flex-col gap-1">
				<Rows rows={getRows(last)} object={range} editor={null} />
			</div>
		),
		fitsContent: true,
		onEscape: close,
		footer: (
			<>
				<AlertDialogCancel onClick={close}>Cancel</AlertDialogCancel>
				<AlertDialogAction
					onClick={() => {
						close();
						void renderFilm(session, range.from < range.to ? { ...range } : { from: 0, to: last }, type);
					}}
				>
					Render
				</AlertDialogAction>
			</>
		),
	}));
}
