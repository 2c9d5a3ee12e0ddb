import { useVirtualizer } from "@tanstack/react-virtual";
import {
	type AnyCinematicKey,
	type CinematicTrack,
	getLastCinematicFrame,
	isCinematicGroup,
	isCinematicKeyCut,
	isCinematicSound,
} from "korvale-editor-tools";
import { Diamond, Plus, Replace, X } from "lucide-react";
import { memo, type PointerEvent, useRef, useState } from "react";
import { cn } from "../../../ui/class-names.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { type MenuEntry, MenuGroups } from "../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../../ui/tooltip.tsx";
import { tellFailure } from "../../tell-failure.ts";
import { followDrag } from "../../timeline/drag.ts";
import { describeTime, toWholeFrame } from "../../timeline/frames.ts";
import { TimelineGrid } from "../../timeline/look.tsx";
import { Ruler } from "../../timeline/ruler.tsx";
import { useNewcomer } from "../../timeline/use-newcomer.ts";
import { useSteadyZoom } from "../../timeline/use-steady-zoom.ts";
import { useView } from "../../timeline/use-view.ts";
import { KeysMove } from "./edits/drags.ts";
import { addAnimationGroupKey, addAnimationKey, addEventKey, addSoundKey, removeKey, transformKey } from "./edits/keys.ts";
import { isTrackInFilter } from "./filter.ts";
import { getKeyWidth, KeyMark } from "./key-mark.tsx";
import { getKeyFrame, getTimelineKeys } from "./keys.ts";
import type { CinematicSession, EditedKey } from "./session.ts";
import { CinematicEditorTracker } from "./time-cursor.tsx";
import { TrackControls } from "./track-controls.tsx";
import { EmptyFilm, namesWidth, rowHeight, TracksHeader } from "./tracks.tsx";

/** Pixels from the tracks to frame 0: the keys there have room. */
const margin = 12;

interface Place {
	track: CinematicTrack;
	key?: AnyCinematicKey | undefined;
}

interface MenuPlace extends Place {
	/** Under the pointer. */
	frame: number;
}

/** Property and event keys on frame 0 are where the film begins. */
const isFixed = (key: AnyCinematicKey) => getKeyFrame(key) === 0 && !isCinematicGroup(key) && !isCinematicSound(key);

/** A track and its keys stand in one row, so they are level however one scrolls. */
export function CinematicEditorTimelines({ session }: { session: CinematicSession }) {
	const { timelinesScale: scale, tracksFilter, selectedTrack, editedKey } = session.view;
	const scroller = useRef<HTMLDivElement>(null);
	const content = useRef<HTMLDivElement>(null);
	const [menu, setMenu] = useState<MenuPlace | null>(null);
	const [moving, setMoving] = useState<EditedKey | null>(null);
	const scrolled = useRef({ left: 0 });
	const view = useView(scroller);
	const tracks = session.cinematic.tracks.filter((track) => isTrackInFilter(track, tracksFilter));
	const width = getLastCinematicFrame(session.cinematic) * scale;
	const virtualizer = useVirtualizer({
		count: tracks.length,
		getScrollElement: () => scroller.current,
		estimateSize: () => rowHeight,
		paddingStart: rowHeight,
		overscan: 4,
	});

	useNewcomer(scroller, tracks, rowHeight);
	useSteadyZoom({ scroller, content, scale, getTime: () => session.shownTime, scrolled: scrolled.current });

	const getFrame = ({ clientX }: { clientX: number }) => Math.max(0, clientX - content.current!.getBoundingClientRect().left) / scale;

	const find = ({ target }: { target: EventTarget }): Place | null => {
		// Menus and tooltips hang here, too, but stand elsewhere on the page.
		if (!(target instanceof Element) || !scroller.current!.contains(target) || target.closest("[data-names]")) {
			return null;
		}
		const indexOf = (name: string) => Number(target.closest(`[data-${name}]`)?.getAttribute(`data-${name}`) ?? -1);
		const track = tracks[indexOf("track")];
		return track ? { track, key: getTimelineKeys(track)[indexOf("key")] } : null;
	};

	const press = (event: PointerEvent) => {
		const target = event.target as Element;
		const isOnTimeline = target !== scroller.current && scroller.current!.contains(target) && !target.closest("[data-names]");
		if (event.button !== 0 || !isOnTimeline) {
			return;
		}
		const place = find(event);
		if (place?.key) {
			moveKeys(event, { track: place.track, key: place.key });
		} else {
			scrub(event);
		}
	};

	const scrub = (event: PointerEvent) => {
		const before = session.currentTime;
		const start = getFrame(event);
		session.setCurrentTime(start);
		followDrag(event.nativeEvent, {
			move: (pixels) => session.setCurrentTime(toWholeFrame(start + pixels / scale)),
			finish() {},
			cancel: () => session.setCurrentTime(before),
		});
	};

	const moveKeys = (event: PointerEvent, pressed: EditedKey) => {
		if (isFixed(pressed.key)) {
			return;
		}
		session.stop();
		const move = new KeysMove(session, pressed.key, event.shiftKey);
		setMoving(pressed);
		followDrag(event.nativeEvent, {
			move(pixels) {
				move.move(pixels / scale);
				setMoving({ ...pressed });
			},
			finish(hasMoved) {
				setMoving(null);
				if (hasMoved) {
					move.finish();
				}
				session.setView({ editedKey: pressed });
			},
			cancel() {
				move.cancel();
				setMoving(null);
			},
		});
	};

	return (
		<ContextMenu onOpenChange={(isOpen) => !isOpen && setMenu(null)}>
			<ContextMenuTrigger asChild>
				<div
					ref={scroller}
					role="grid"
					aria-label="Timelines"
					tabIndex={-1}
					className="min-h-0 flex-1 select-none overflow-auto outline-none"
					onPointerDown={press}
					onScroll={({ currentTarget }) => {
						scrolled.current.left = currentTarget.scrollLeft;
					}}
					onClick={(event) => {
						const place = find(event);
						if (place?.key) {
							session.setView({ editedKey: { track: place.track, key: place.key } });
						}
					}}
					onDoubleClick={(event) => {
						const key = find(event)?.key;
						if (key) {
							session.setCurrentTime(getKeyFrame(key));
						}
					}}
					onContextMenu={(event) => {
						const place = find(event);
						if (place) {
							setMenu({ ...place, frame: getFrame(event) });
						} else {
							event.preventDefault();
						}
					}}
				>
					<div className="relative min-h-full w-max min-w-full" style={{ height: virtualizer.getTotalSize() }}>
						<div className="sticky top-0 z-40 flex border-b bg-muted" style={{ height: rowHeight }}>
							<div data-names className="sticky left-0 z-30 shrink-0 border-r bg-muted" style={{ width: namesWidth }}>
								<TracksHeader session={session} />
							</div>
							<div ref={content} className="relative grow" style={{ marginLeft: margin, minWidth: width }}>
								<Ruler scale={scale} from={view.from} to={view.to} />
								<CinematicEditorTracker session={session} scale={scale} hasHead className="w-0" />
							</div>
						</div>
						<TimelineGrid scale={scale} style={{ left: namesWidth + margin, top: rowHeight }} />
						{virtualizer.getVirtualItems().map(({ index, start }) => {
							const track = tracks[index]!;
							return (
								<TrackRow
									key={getObjectKey(track)}
									session={session}
									track={track}
									index={index}
									top={start}
									scale={scale}
									from={view.from}
									to={view.to}
									isSelected={track === selectedTrack}
									editedKey={editedKey?.key}
									version={`${session.version} ${moving && getMoveVersion(track)}`}
								/>
							);
						})}
						{session.cinematic.tracks.length === 0 && <EmptyFilm session={session} />}
						<div className="pointer-events-none absolute right-0 bottom-0 z-20" style={{ left: namesWidth + margin, top: rowHeight }}>
							<CinematicEditorTracker session={session} scale={scale} />
							{moving && <MovingHint frame={getKeyFrame(moving.key)} scale={scale} top={tracks.indexOf(moving.track) * rowHeight} />}
						</div>
					</div>
				</div>
			</ContextMenuTrigger>
			<ContextMenuContent>
				{menu && <MenuGroups groups={getEntries(session, menu)} report={(error) => tellFailure(session.editor, error)} />}
			</ContextMenuContent>
		</ContextMenu>
	);
}

/** Rows whose keys stand still aren't drawn at each step of a drag. */
const getMoveVersion = (track: CinematicTrack): string => getTimelineKeys(track).map(getKeyFrame).join();

interface RowProps {
	session: CinematicSession;
	track: CinematicTrack;
	/** By which the timelines find it. */
	index: number;
	top: number;
	scale: number;
	/** The part in view. */
	from: number;
	to: number;
	isSelected: boolean;
	editedKey: AnyCinematicKey | undefined;
	/** Another one draws the row anew: the film's objects never tell of changes. */
	version: string;
}

const TrackRow = memo(({ session, track, index, top, scale, from, to, isSelected, editedKey }: RowProps) => {
	const keys = getTimelineKeys(track);
	const label = track.propertyPath ?? track.animationGroup?.name ?? "Key";
	return (
		<div
			role="row"
			data-track={index}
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
			<div className="relative grow" style={{ marginLeft: margin }}>
				{keys.map((key, place) => {
					const left = getKeyFrame(key) * scale;
					const isInView = left <= to && left + getKeyWidth(key) * scale >= from;
					return (
						isInView && (
							<KeyMark key={getObjectKey(key)} cinematicKey={key} place={place} scale={scale} isEdited={key === editedKey} label={label} />
						)
					);
				})}
			</div>
		</div>
	);
});

/** Tells where a key is while it is held. */
function MovingHint({ frame, scale, top }: { frame: number; scale: number; top: number }) {
	return (
		<Tooltip open>
			<TooltipTrigger asChild>
				<span className="absolute size-0" style={{ left: frame * scale, top: top + 8 }} />
			</TooltipTrigger>
			<TooltipContent className="pointer-events-none text-center tabular-nums" updatePositionStrategy="always">
				<div className="font-semibold">{frame}</div>
				{describeTime(frame, { digits: 2, gap: "" })}
			</TooltipContent>
		</Tooltip>
	);
}

function getEntries(session: CinematicSession, { track, key, frame }: MenuPlace): MenuEntry[][] {
	if (key) {
		const isCut = isCinematicKeyCut(key);
		const transform: MenuEntry[] =
			isCut || key.type === "key"
				? [{ text: `Transform as ${isCut ? "Simple Key" : "Cut Key"}`, icon: Replace, run: () => transformKey(session, key) }]
				: [];
		return [transform, [{ text: "Remove", icon: X, isDestructive: true, run: () => removeKey(session, track, key) }]];
	}
	const time = session.currentTime;
	const addTo = (text: string, add: (at: number) => void, atTracker = `Add ${text} at Tracker Position`): MenuEntry[] => [
		{ text: `Add ${text} Here`, icon: Plus, run: () => add(frame) },
		{ text: atTracker, run: () => add(time) },
	];
	const groups: MenuEntry[][] = [];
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
	const entries = (place: string, at: number): MenuEntry[] => [
		{ text: `Add Key ${place}`, icon: Diamond, run: () => addAnimationKey(session, "key", track, at) },
		{ text: `Add Key Cut ${place}`, icon: Diamond, run: () => addAnimationKey(session, "cut", track, at) },
	];
	return [entries("Here", frame), entries("at Tracker Position", session.currentTime)];
}
