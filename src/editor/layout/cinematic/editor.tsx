// The tab that shows a cinematic in the edited scene. session.ts holds the cinematic, preview.ts shows it in the scene, and
// edits/ contains all changes to it; the panes beside this file only display it. Playback is part of the runtime package, so
// games show the same.

import { type RefObject, useEffect, useRef, useState } from "react";
import type { AssetEditorProps } from "../../../assets/kind.ts";
import { isDomElementFocusable } from "../../../tools/dom.ts";
import { listen } from "../../../tools/listen.ts";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { AssetFileProblem } from "../../asset-file/asset-file-notes.tsx";
import { jsonFile } from "../../asset-file/formats.ts";
import { useAssetFile } from "../../asset-file/use-asset-file.ts";
import { areShortcutsPaused } from "../../paused-shortcuts.ts";
import { TimelineHeader } from "../../timeline/look.tsx";
import { CinematicEditorCurves } from "./curves/curves.tsx";
import { CinematicEditorInspector } from "./inspector.tsx";
import { CinematicSession } from "./session.ts";
import { CinematicEditorTimelineOptions } from "./timeline-options.tsx";
import { CinematicEditorTimelines } from "./timelines.tsx";
import { CinematicEditorToolbar } from "./toolbar.tsx";
import { CinematicEditorTracks, namesWidth } from "./tracks.tsx";

/**
 * Owns one session for as long as the tab is mounted and connects it to the file, the window's
 * keys and the panes. The file hands its record to the session and collects it again for saving.
 * The panes get the session itself and change it directly.
 */
export default function CinematicEditor({ editor, absolutePath, tab }: AssetEditorProps) {
	// Made in the initializer, so redraws keep the same session and its state.
	const [session] = useState(() => new CinematicSession(editor));
	const redraw = useRedraw();
	const file = useAssetFile(() => ({
		path: absolutePath,
		format: jsonFile("\t"),
		show: (record) => session.take(record),
		collect: () => session.collect(),
		savedNotice: "Cinematic file saved.",
		tab,
	}));
	// The session changes in place, which React can't notice. Its event has to cause the redraw.
	useEffect(() => listen(session.onChanged, redraw), [session, redraw]);
	useEffect(() => {
		// Closing matters beyond this tab: edits that remain in the window's history check for it
		// and then do nothing.
		session.open();
		return () => session.close();
	}, [session]);
	const root = useRef<HTMLDivElement>(null);
	useSpaceBar(session, root);
	useEffect(() => {
		// A tab that is hidden and shown again stays mounted, so no other effect here would run.
		// The observer also reports once when it starts, so a tab that is visible from the
		// beginning counts as coming to the front.
		const tab = new IntersectionObserver(([entry]) => entry!.isIntersecting && session.comeToFront());
		if (root.current) {
			tab.observe(root.current);
		}
		return () => tab.disconnect();
	}, [session]);

	// Stands after all hooks, since React needs the same hooks in each render.
	if (file.problem) {
		return <AssetFileProblem file={file} />;
	}
	return (
		<div ref={root} data-testid="cinematic" className="@container flex h-full flex-col overflow-hidden">
			<CinematicEditorToolbar session={session} file={file} />
			<div className="flex min-h-0 flex-1">
				<div className="flex min-w-0 flex-1 flex-col">
					<TimelineHeader namesWidth={namesWidth} title="Timelines">
						<CinematicEditorTimelineOptions session={session} />
					</TimelineHeader>
					{session.view.editType === "keyframes" ? (
						<CinematicEditorTimelines session={session} />
					) : (
						<div className="flex min-h-0 flex-1">
							<CinematicEditorTracks
								session={session}
								version={session.version}
								tracksFilter={session.view.tracksFilter}
								selectedTrack={session.view.selectedTrack}
							/>
							<CinematicEditorCurves session={session} />
						</div>
					)}
				</div>
				<CinematicEditorInspector session={session} />
			</div>
		</div>
	);
}

/** While the pointer is over the tab, the space bar plays and stops. */
function useSpaceBar(session: CinematicSession, root: RefObject<HTMLElement | null>) {
	useEffect(() => {
		const listening = new AbortController();
		window.addEventListener(
			"keydown",
			(event) => {
				// Asked at the key press, so no state has to follow the pointer.
				const isOver = root.current?.matches(":hover") ?? false;
				// A focused field or button needs the space bar for itself.
				if (event.key === " " && isOver && !isDomElementFocusable(document.activeElement) && !areShortcutsPaused()) {
					// Listening in the capture phase on the window comes before the handlers of
					// elements, so stopping the event here keeps it from them.
					event.preventDefault();
					event.stopPropagation();
					// A held key is still swallowed, but switches playback only once.
					if (!event.repeat) {
						session.view.playing ? session.stop() : session.play();
					}
				}
			},
			{ signal: listening.signal, capture: true },
		);
		// Aborting the signal removes the listener.
		return () => listening.abort();
	}, [session, root]);
}
