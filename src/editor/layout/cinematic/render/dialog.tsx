/*
 * Asks for the range of frames before a cinematic is rendered, and warns of what the video will
 * lack. The session is stopped first, then the length and the warnings are gathered once, so they
 * describe the moment of opening. The fields write into one range object, which is turned into
 * frames only when the user confirms.
 */
import { Camera } from "korvale";
import { getCinematicTarget, getLastCinematicFrame } from "korvale-editor-tools";
import { TriangleAlert } from "lucide-react";
import { isEditorCamera } from "../../../../tools/guards/nodes.ts";
import { listHidden } from "../../../../tools/scene/view-switches.ts";
import { AlertDialogAction, AlertDialogCancel } from "../../../../ui/alert-dialog.tsx";
import { showAlert } from "../../../../ui/dialog.tsx";
import { openLayer } from "../../../../ui/show-dialog.tsx";
import type { Row } from "../../../fields/row-kinds.ts";
import { Rows } from "../../../fields/rows.tsx";
import { listWithoutEffect } from "../document.ts";
import type { CinematicSession } from "../session.ts";
import { getTypedRange, type TypedRange, toFrames } from "./range.ts";
import { isBlockedByGame, type RenderType, renderCinematic } from "./render.tsx";

const getRows = (last: number): Row<TypedRange, null>[] => [
	{ kind: "number", label: "Start frame", property: "from", min: 0, max: last, step: 1, noUndoRedo: true },
	{ kind: "number", label: "End frame", property: "to", min: 0, max: last, step: 1, fallback: last, noUndoRedo: true },
];

export function openRenderDialog(session: CinematicSession, type: RenderType): void {
	// Comes first, so that a blocked render leaves the session untouched.
	if (isBlockedByGame()) {
		return;
	}
	session.stop();
	session.complete();
	// Rounded up, so that a cinematic that ends at 90.4 can be rendered up to 91 and its end isn't
	// cut off.
	const last = Math.ceil(getLastCinematicFrame(session.cinematic));
	if (last === 0) {
		showAlert("Render cinematic", "The cinematic has no frames to render. Add keys to its tracks first.");
		return;
	}
	const range = getTypedRange(session, last);
	const lacking = listWithoutEffect(session.document);
	const hidden = session.scene ? listHidden(session.scene) : [];
	const camera = session.scene?.activeCamera ?? null;
	const moved = session.cinematic.tracks.map(getCinematicTarget).filter((target) => target instanceof Camera);
	// If the viewport's camera is among those that are moved, it films the movement and there is
	// nothing to warn of. Otherwise each name is listed once, even if several tracks move the same
	// camera.
	const others = moved.includes(camera!) ? [] : [...new Set(moved.map(({ name }) => name))];
	openLayer(({ close }) => ({
		title: "Render cinematic",
		asChild: true,
		body: (
			<div className="flex w-80 flex-col gap-1">
				<Rows rows={getRows(last)} object={range} editor={null} />
				<p className="text-muted-foreground">
					Camera: {camera?.name}
					{camera && isEditorCamera(camera) && ", the viewport's own. Choose another one there to film with it."}
				</p>
				<Warning text="The cinematic moves other cameras. They don't film:" items={others} />
				<Warning text="The viewport's camera lacks what these tracks animate. The video comes without them:" items={lacking} />
				<Warning text="This is switched off in the viewport. The video comes without it:" items={hidden} />
			</div>
		),
		fitsContent: true,
		onEscape: close,
		footer: (
			<>
				<AlertDialogCancel onClick={close}>Cancel</AlertDialogCancel>
				<AlertDialogAction
					onClick={() => {
						// The dialog is gone before the rendering starts, and nothing here waits
						// for its end.
						close();
						void renderCinematic(session, toFrames(range, last), type);
					}}
				>
					Render
				</AlertDialogAction>
			</>
		),
	}));
}

/**
 * Shows nothing for an empty list. The items are also the keys of their elements, so they should
 * differ from each other.
 */
function Warning({ text, items }: { text: string; items: readonly string[] }) {
	return items.length > 0 ? (
		<div role="alert" className="mt-2 flex gap-2">
			<TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" />
			<div>
				{text}
				<ul className="mt-1 max-h-40 list-disc overflow-y-auto pl-4 text-muted-foreground">
					{items.map((item) => (
						<li key={item}>{item}</li>
					))}
				</ul>
			</div>
		</div>
	) : null;
}
