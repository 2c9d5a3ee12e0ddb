/*
 * Draws the rows of keys of a cinematic and turns presses, drags and menu choices on them into
 * edits. A press on an empty place scrubs through time; one on a movable key starts a drag, which
 * changes the keys in place while a local state holds the pressed key for the hint and the
 * redraws. Rows are memoized, so a version string made of the session's version and, during a
 * drag, the row's key frames decides which are drawn again. The menus add, transform or remove
 * keys through the edit functions, at the clicked frame or at the current time.
 */
import {
	type AnyCinematicKey,
	type CinematicTrack,
	getLastCinematicFrame,
	isCinematicGroup,
	isCinematicKeyCut,
	isCinematicSound,
} from "korvale-editor-tools";
import { Diamond, Plus, Replace, X } from "lucide-react";
import { memo, useState } from "react";
import { cn } from "../../../ui/class-names.ts";
import type { MenuEntry } from "../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { followDrag } from "../../timeline/drag.ts";
import { describeTime } from "../../timeline/frames.ts";
import { KeyHint } from "../../timeline/key-hint.tsx";
import { scrub } from "../../timeline/scrub.ts";
import { type RowPosition, Timeline, timelineMargin } from "../../timeline/timeline.tsx";
import { KeysMove } from "./edits/drags.ts";
import { addAnimationGroupKey, addAnimationKey, addEventKey, addSoundKey, removeKey, transformKey } from "./edits/keys.ts";
import { isTrackInFilter } from "./filter.ts";
import { getKeyWidth, KeyMark } from "./key-mark.tsx";
import { getKeyFrame, getTimelineKeys } from "./keys.ts";
import type { CinematicSession, EditedKey } from "./session.ts";
import { CinematicEditorTracker } from "./time-cursor.tsx";
import { TrackControls } from "./track-controls.tsx";
import { EmptyCinematic, namesWidth, rowHeight, TracksHeader } from "./tracks.tsx";

/** Property and event keys on frame 0 are where the cinematic begins. */
const isFixed = (key: AnyCinematicKey) => getKeyFrame(key) === 0 && !isCinematicGroup(key) && !isCinematicSound(key);

/**
 * The rows are the tracks that pass the filter, so a row's index and its height on the page count
 * among these and not among all tracks of the cinematic. `moving` is set from the press on a key
 * until the drag finishes or is cancelled.
 */
export function CinematicEditorTimelines({ session }: { session: CinematicSession }) {
	const { timelinesScale: scale, tracksFilter, selectedTrack, editedKey } = session.view;
	const [moving, setMoving] = useState<EditedKey | null>(null);
	const tracks = session.cinematic.tracks.filter((track) => isTrackInFilter(track, tracksFilter));

	// `pressed` is null where no key lies under the pointer. A press on a fixed key does nothing
	// here: it neither scrubs nor drags, so the first key of a property or of events stays on
	// frame 0.
	const press = (event: PointerEvent, pressed: EditedKey | null, frame: number) => {
		if (!pressed) {
			scrub(session, event, frame, scale);
		} else if (!isFixed(pressed.key)) {
			moveKeys(event, pressed);
		}
	};

	// Serves clicks as well as drags: both begin with a press, and `hasMoved` tells them apart at
	// the end.
	const moveKeys = (event: PointerEvent, pressed: EditedKey) => {
		session.stop();
		// Shift is read once, at the press; pressing or releasing it later doesn't alter the drag.
		const move = new KeysMove(session, pressed.key, event.shiftKey);
		setMoving(pressed);
		followDrag(event, {
			move(pixels) {
				// Pixels become frames: 30 pixels at a scale of 2 are 15 frames.
				move.move(pixels / scale);
				// The key itself is the same object with a new frame, so a copy of its holder is
				// needed for React to see a new state and to redraw the hint and the moved rows.
				setMoving({ ...pressed });
			},
			finish(hasMoved) {
				setMoving(null);
				// A press without movement leaves nothing to finish, and goes on to open the key
				// for editing.
				if (hasMoved) {
					move.finish();
				}
				// Reached after a click and after a drag alike, but not after a cancelled one.
				session.editKey(pressed);
			},
			cancel() {
				// The keys are put back before the state is cleared, so the redraw that follows
				// reads their old frames.
				move.cancel();
				setMoving(null);
			},
		});
	};

	return (
		<Timeline
			editor={session.editor}
			clock={session}
			label="Timelines"
			scale={scale}
			lastFrame={getLastCinematicFrame(session.cinematic)}
			scrolled={session.scrolled}
			namesWidth={namesWidth}
			rowHeight={rowHeight}
			tracks={tracks}
			getKeys={getTimelineKeys}
			getKeyFrame={getKeyFrame}
			header={<TracksHeader session={session} />}
			cursorHead={<CinematicEditorTracker session={session} scale={scale} hasHead className="w-0" />}
			drawRow={(track, { index, top, view }) => (
				<TrackRow
					key={getObjectKey(track)}
					session={session}
					track={track}
					index={index}
					top={top}
					scale={scale}
					view={view}
					isSelected={track === selectedTrack}
					editedKey={editedKey?.key}
					version={`${session.version} ${moving && getMoveVersion(track)}`}
				/>
			)}
			press={press}
			choose={(chosen) => chosen && session.editKey(chosen)}
			getEntries={(...cell) => getEntries(session, ...cell)}
		>
			<CinematicEditorTracker session={session} scale={scale} />
			{moving && (
				<KeyHint left={getKeyFrame(moving.key) * scale} top={tracks.indexOf(moving.track) * rowHeight + 8}>
					<div className="font-semibold">{getKeyFrame(moving.key)}</div>
					{describeTime(getKeyFrame(moving.key), { digits: 2, gap: "" })}
				</KeyHint>
			)}
			{session.cinematic.tracks.length === 0 && <EmptyCinematic session={session} />}
		</Timeline>
	);
}

/** Rows whose keys haven't changed aren't redrawn during a drag. */
const getMoveVersion = (track: CinematicTrack): string => getTimelineKeys(track).map(getKeyFrame).join();

/**
 * `TrackRow` is memoized, so these are compared one by one to decide whether a row is drawn again.
 * What a row reads from the track's own objects must therefore show in `version`.
 */
interface RowProps {
	session: CinematicSession;
	track: CinematicTrack;
	/** The index among the rows that match the filter. */
	index: number;
	top: number;
	scale: number;
	/**
	 * The visible stretch in pixels, in the same measure as a key's frame times `scale`.
	 */
	view: RowPosition["view"];
	isSelected: boolean;
	editedKey: AnyCinematicKey | undefined;
	/** Changes whenever the row must be redrawn, since the cinematic's objects don't notify of changes. */
	version: string;
}

/**
 * `version` isn't taken out of the props, as nothing draws it; it still has to be passed, because
 * `memo` compares it.
 */
const TrackRow = memo(({ session, track, index, top, scale, view, isSelected, editedKey }: RowProps) => {
	const label = track.propertyPath ?? track.animationGroup?.name ?? "Key";
	return (
		<div
			role="row"
			data-track={index}
			data-shown={getObjectKey(track)}
			tabIndex={-1}
			className={cn(
				"absolute flex w-full border-b outline-none transition-colors duration-300 hover:bg-accent/50",
				isSelected && "bg-accent",
			)}
			style={{ top, height: rowHeight }}
		>
			<div
				data-names
				className={cn("sticky left-0 z-30 shrink-0 border-r", isSelected ? "bg-accent" : "bg-card")}
				style={{ width: namesWidth }}
			>
				<TrackControls session={session} track={track} isSelected={isSelected} />
			</div>
			<div className="relative grow" style={{ marginLeft: timelineMargin }}>
				{getTimelineKeys(track).map((key) => {
					const left = getKeyFrame(key) * scale;
					// Keys outside the view aren't drawn. The right end counts too, so a long key
					// stays while part of it shows: at a scale of 2, a key on frame 50 that is 20
					// frames wide spans 100 to 140 and is drawn in a view that begins at 130.
					const isInView = left <= view.to && left + getKeyWidth(key) * scale >= view.from;
					return (
						isInView && <KeyMark key={getObjectKey(key)} cinematicKey={key} scale={scale} isEdited={key === editedKey} label={label} />
					);
				})}
			</div>
		</div>
	);
});

/**
 * On a key the menu is about this key alone; elsewhere it offers what the track can take. Each
 * inner array is one group of entries.
 */
function getEntries(session: CinematicSession, track: CinematicTrack, key: AnyCinematicKey | undefined, frame: number): MenuEntry[][] {
	if (key) {
		const isCut = isCinematicKeyCut(key);
		// Only simple keys and cuts turn into each other. For sounds, groups and events this group
		// stays empty.
		const transform: MenuEntry[] =
			isCut || key.type === "key"
				? [{ text: `Transform as ${isCut ? "Simple Key" : "Cut Key"}`, icon: Replace, run: () => transformKey(session, key) }]
				: [];
		return [transform, [{ text: "Remove", icon: X, isDestructive: true, run: () => removeKey(session, track, key) }]];
	}
	// Read once while the menu is built, so the entry adds at that time even if the current time
	// moves on before it is chosen.
	const time = session.currentTime;
	// Makes the pair of entries for one kind of key: "Sound" gives "Add Sound Here" and "Add Sound
	// at Tracker Position". The last parameter replaces the second text where it is worded
	// differently.
	const addTo = (text: string, add: (at: number) => void, atTracker = `Add ${text} at Tracker Position`): MenuEntry[] => [
		{ text: `Add ${text} Here`, icon: Plus, run: () => add(frame) },
		{ text: atTracker, run: () => add(time) },
	];
	const groups: MenuEntry[][] = [];
	// What counts is whether the list exists, not whether it has keys: an empty list still offers
	// to add the first one.
	if (track.keyFrameAnimations) {
		groups.push(...getKeyEntries(session, track, frame));
	}
	if (track.sounds) {
		groups.push(addTo("Sound", (at) => addSoundKey(session, track, at)));
	}
	if (track.keyFrameEvents) {
		groups.push(addTo("Event", (at) => addEventKey(session, track, at), "Add Event At Tracker Position"));
	}
	if (track.animationGroups) {
		groups.push(addTo("Group", (at) => addAnimationGroupKey(session, track, at)));
	}
	return groups;
}

/** For timelines and curves. */
export function getKeyEntries(session: CinematicSession, track: CinematicTrack, frame: number): MenuEntry[][] {
	// Both kinds of key for one place; `where` only completes the text, `at` is the frame that is
	// used.
	const entries = (where: string, at: number): MenuEntry[] => [
		{ text: `Add Key ${where}`, icon: Diamond, run: () => addAnimationKey(session, "key", track, at) },
		{ text: `Add Key Cut ${where}`, icon: Diamond, run: () => addAnimationKey(session, "cut", track, at) },
	];
	return [entries("Here", frame), entries("at Tracker Position", session.currentTime)];
}
