/*
 * Draws the column of tracks and the bar above it, which counts the tracks, filters them by text
 * and offers to add one. Everything is read from the session: typing in the bar writes the filter
 * to the session's view, and the list receives it again as a prop. Also holds the placeholder for
 * a cinematic without tracks, and the sizes that rows and bar share.
 */
import type { CinematicTrack } from "korvale-editor-tools";
import { Plus } from "lucide-react";
import { memo, useRef } from "react";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { getObjectKey } from "../../../ui/object-key.ts";
import { SearchField } from "../../../ui/search-field.tsx";
import { timelineMargin } from "../../timeline/timeline.tsx";
import { useNewcomer } from "../../timeline/use-newcomer.ts";
import { CinematicEditorTrackAdd } from "./add-track.tsx";
import { isTrackInFilter } from "./filter.ts";
import type { CinematicSession } from "./session.ts";
import { TrackControls } from "./track-controls.tsx";

/** Pixels: of a row, and of the bar above them. */
export const rowHeight = 32;

/** Pixels of the tracks beside timelines and curves. */
export const namesWidth = 307;

interface TracksProps {
	/**
	 * `memo` compares props by identity and can't see a change inside the session. That is why
	 * `version` is passed, although the component never reads it.
	 */
	session: CinematicSession;
	/** Changes whenever the tracks must be redrawn, which isn't the case during a drag. */
	version: number;
	tracksFilter: string;
	/**
	 * Compared by identity, so it must be the very object in the session's list. With null no row
	 * is highlighted.
	 */
	selectedTrack: CinematicTrack | null;
}

/** The tracks by themselves, beside the curves of one of them. */
export const CinematicEditorTracks = memo(({ session, tracksFilter, selectedTrack }: TracksProps) => {
	const scroller = useRef<HTMLDivElement>(null);
	const tracks = session.cinematic.tracks.filter((track) => isTrackInFilter(track, tracksFilter));
	// Gets the filtered list, since positions in it are those of the rows on screen.
	useNewcomer(scroller, tracks, rowHeight);
	return (
		<div ref={scroller} className="shrink-0 overflow-y-auto border-r" style={{ width: namesWidth }} data-testid="tracks">
			<div className="sticky top-0 z-10 border-b bg-muted" style={{ height: rowHeight }}>
				<TracksHeader session={session} />
			</div>
			{tracks.map((track) => (
				<div
					key={getObjectKey(track)}
					className={cn("border-b hover:bg-accent/50", track === selectedTrack && "bg-accent")}
					style={{ height: rowHeight }}
				>
					{!track.keyFrameEvents && <TrackControls session={session} track={track} isSelected={track === selectedTrack} />}
				</div>
			))}
		</div>
	);
});

export function TracksHeader({ session }: { session: CinematicSession }) {
	// Counts all tracks, whatever the filter hides: with 5 tracks of which 2 match, it still says
	// "5 tracks".
	const { length } = session.cinematic.tracks;
	return (
		<div className="flex h-full items-center gap-2 px-2">
			<span className="shrink-0 text-muted-foreground">
				{length} {length === 1 ? "track" : "tracks"}
			</span>
			<SearchField
				label="Filter..."
				placeholder="Filter..."
				className="grow"
				value={session.view.tracksFilter}
				onChange={(tracksFilter) => session.setView({ tracksFilter })}
			/>
			<CinematicEditorTrackAdd session={session}>
				<Button variant="ghost" size="icon" title="Add Track">
					<Plus />
				</Button>
			</CinematicEditorTrackAdd>
		</div>
	);
}

/** What a cinematic without tracks shows. */
export function EmptyCinematic({ session }: { session: CinematicSession }) {
	// The negative `left` extends the cover over the timeline's margin. Presses stop here, so that
	// handlers of the surrounding elements don't take them.
	return (
		<div
			className="pointer-events-auto absolute inset-0 flex flex-col items-center justify-center gap-3 text-muted-foreground"
			style={{ left: -timelineMargin }}
			onPointerDown={(event) => event.stopPropagation()}
		>
			This cinematic has no tracks yet.
			<CinematicEditorTrackAdd session={session}>
				<Button variant="secondary">
					<Plus /> Add Track
				</Button>
			</CinematicEditorTrackAdd>
		</div>
	);
}
