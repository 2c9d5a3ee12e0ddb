import { useVirtualizer } from "@tanstack/react-virtual";
import type { Animation, AnimationKey } from "korvale";
import { Diamond, Plus, Trash2 } from "lucide-react";
import { type PointerEvent, useLayoutEffect, useRef, useState, type WheelEvent } from "react";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { type MenuEntry, MenuGroups } from "../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { type AnimatedObject, addKeys, removeKey } from "../../edits/animation-tracks.ts";
import { tellFailure } from "../../tell-failure.ts";
import { toWholeFrame } from "../../timeline/frames.ts";
import { TimelineGrid } from "../../timeline/look.tsx";
import { Ruler } from "../../timeline/ruler.tsx";
import { useNewcomer } from "../../timeline/use-newcomer.ts";
import { useSteadyZoom } from "../../timeline/use-steady-zoom.ts";
import { useView } from "../../timeline/use-view.ts";
import { askForTrack } from "./add-track.tsx";
import type { EditorAnimation, TrackKey } from "./animation.tsx";
import { moveKeys, scrub } from "./gestures.ts";
import { KeyFrameHint } from "./key-hint.tsx";
import { getLastFrame } from "./playback.ts";
import { EditorAnimationTracker } from "./time-cursor.tsx";
import { EditorAnimationTimelineItem } from "./track-row.tsx";

interface TimelineProps {
	animationEditor: EditorAnimation;
	animatable: AnimatedObject | null;
	scale: number;
	isLocked: boolean;
	/** Tracks and keys may come and go. */
	canAdd: boolean;
}

/** What lies under the pointer. */
interface Place {
	track: Animation;
	key?: AnimationKey | undefined;
}

const toTrackKey = (place: Place | null): TrackKey | null => (place?.key ? { track: place.track, key: place.key } : null);

interface MenuPlace extends Place {
	/** Pixels from frame 0. */
	x: number;
}

/** Pixels: of a row, and of the ruler above them. */
const rowHeight = 26;

export function EditorAnimationTimelinePanel(props: TimelineProps) {
	const { animatable, canAdd } = props;
	if (!animatable) {
		return <div className="grid h-full place-content-center text-muted-foreground">No object selected.</div>;
	}
	if (animatable.animations.length === 0) {
		return (
			<div className="flex h-full">
				<div className="w-60 shrink-0 border-r">
					<TracksHeader animatable={animatable} canAdd={canAdd} className="w-full border-r-0 border-b" />
				</div>
				<div className="flex grow flex-col items-center justify-center gap-3 text-muted-foreground">
					No animations found on this object.
					<Button variant="secondary" disabled={!canAdd} onClick={() => askForTrack(animatable)}>
						<Plus /> Add Track
					</Button>
				</div>
			</div>
		);
	}
	return <Tracks {...props} animatable={animatable} />;
}

function TracksHeader({ animatable, canAdd, className }: { animatable: AnimatedObject; canAdd: boolean; className: string }) {
	return (
		<div
			data-names
			className={cn("flex w-60 shrink-0 items-center justify-between border-r bg-muted pr-1 pl-2 text-muted-foreground", className)}
			style={{ height: rowHeight }}
		>
			({animatable.animations.length} tracks)
			<Button variant="ghost" size="icon-sm" title="Add Track" disabled={!canAdd} onClick={() => askForTrack(animatable)}>
				<Plus />
			</Button>
		</div>
	);
}

/**
 * Names and keys of a track stand in one row, so they are level however one scrolls: the names stay at the left edge, the ruler
 * stays above.
 */
function Tracks({ animationEditor, animatable, scale, isLocked, canAdd }: TimelineProps & { animatable: AnimatedObject }) {
	const { editor } = animationEditor.props;
	const { editedKey } = animationEditor.state;
	const scroller = useRef<HTMLDivElement>(null);
	const content = useRef<HTMLDivElement>(null);
	const [menu, setMenu] = useState<MenuPlace | null>(null);
	const [hinted, setHinted] = useState<TrackKey | null>(null);
	const [moved, setMoved] = useState<ReadonlySet<AnimationKey> | null>(null);
	const view = useView(scroller);
	const tracks = animatable.animations;
	const width = getLastFrame(animatable) * scale;
	const virtualizer = useVirtualizer({
		count: tracks.length,
		getScrollElement: () => scroller.current,
		estimateSize: () => rowHeight,
		paddingStart: rowHeight,
		overscan: 1,
	});

	useNewcomer(scroller, tracks, rowHeight);

	const getX = (event: { clientX: number }) => event.clientX - content.current!.getBoundingClientRect().left;

	const pointedFrame = useRef<number | null>(null);
	const zoom = (event: WheelEvent) => {
		const next = Math.min(10, Math.max(0.1, scale + event.deltaY * 0.001));
		if ((event.ctrlKey || event.metaKey) && next !== scale) {
			pointedFrame.current = getX(event) / scale;
			animationEditor.setState({ scale: next });
		}
	};

	const { scrolled } = animationEditor;
	useLayoutEffect(() => {
		scroller.current!.scrollTo(scrolled);
	}, [scrolled]);

	useSteadyZoom({ scroller, content, scale, getTime: () => animationEditor.currentTime, scrolled, pointed: pointedFrame });

	const find = ({ target }: { target: EventTarget }): Place | null => {
		// Menus and tooltips hang here, too, but stand elsewhere on the page.
		if (!(target instanceof Element) || !scroller.current!.contains(target)) {
			return null;
		}
		// Not by places: what an undo brings or takes away shows with the next picture only.
		const findShown = <T extends object>(name: string, list: readonly T[]) => {
			const shown = Number(target.closest(`[data-${name}]`)?.getAttribute(`data-${name}`));
			return shown ? list.find((one) => getObjectKey(one) === shown) : undefined;
		};
		const track = findShown("track", tracks);
		return track ? { track, key: findShown("key", track.getKeys()) } : null;
	};

	const hint = (place: Place | null) => {
		if (place?.key !== hinted?.key) {
			setHinted(toTrackKey(place));
		}
	};

	const press = (event: PointerEvent) => {
		const { target } = event;
		const isOnTimeline =
			target !== scroller.current && scroller.current!.contains(target as Element) && !(target as Element).closest("[data-names]");
		if (event.button !== 0 || !isOnTimeline) {
			return;
		}
		const pressed = toTrackKey(find(event));
		const isOnTimeLine = Math.abs(getX(event) - animationEditor.currentTime * scale) <= 1.5;
		if (!pressed && !isOnTimeLine) {
			scrub(animationEditor, event.nativeEvent, Math.max(0, getX(event)) / scale);
		} else if (pressed && !isLocked) {
			moveKeys(animationEditor, event.nativeEvent, pressed, setMoved);
		}
	};

	const getEntries = ({ track, key, x }: MenuPlace): MenuEntry[] => {
		if (key) {
			return [{ text: "Remove", icon: Trash2, isDestructive: true, isDisabled: !canAdd, run: () => removeKey(animatable, track, key) }];
		}
		const addAt = (frame: number) => () => addKeys(animatable, [track], toWholeFrame(frame));
		return [
			{ text: "Add Key Here", icon: Diamond, isDisabled: !canAdd, run: addAt(x / scale) },
			{ text: "Add Key at Tracker Position", isDisabled: !canAdd, run: addAt(animationEditor.currentTime) },
		];
	};

	return (
		<>
			<ContextMenu onOpenChange={(isOpen) => !isOpen && setMenu(null)}>
				<ContextMenuTrigger asChild>
					<div
						ref={scroller}
						role="grid"
						aria-label="Tracks"
						tabIndex={-1}
						className="h-full select-none overflow-auto outline-none"
						onPointerDown={press}
						onWheel={zoom}
						onScroll={({ currentTarget }) => {
							scrolled.left = currentTarget.scrollLeft;
							scrolled.top = currentTarget.scrollTop;
						}}
						onClick={(event) => animationEditor.setEditedKey(toTrackKey(find(event)))}
						onDoubleClick={(event) => {
							const key = find(event)?.key;
							if (key) {
								animationEditor.setCurrentTime(key.frame);
							}
						}}
						onPointerOver={(event) => !moved && hint(find(event))}
						onPointerLeave={() => !moved && hint(null)}
						onContextMenu={(event) => {
							const place = find(event);
							if (place && !(event.target as Element).closest("[data-names]")) {
								setMenu({ ...place, x: getX(event) });
							} else {
								event.preventDefault();
							}
						}}
					>
						<div className="relative min-h-full w-max min-w-full" style={{ height: virtualizer.getTotalSize() }}>
							<div className="sticky top-0 z-30 flex border-b bg-muted" style={{ height: rowHeight }}>
								<TracksHeader animatable={animatable} canAdd={canAdd} className="sticky left-0 z-10" />
								<div ref={content} className="relative ml-3 grow" style={{ minWidth: width }}>
									<Ruler scale={scale} from={view.from} to={view.to} />
								</div>
							</div>
							<TimelineGrid scale={scale} className="left-63" style={{ top: rowHeight }} />
							<div className="absolute left-63" style={{ top: rowHeight }}>
								{hinted && tracks.includes(hinted.track) && (
									<KeyFrameHint frame={hinted.key.frame} left={hinted.key.frame * scale} top={rowHeight * tracks.indexOf(hinted.track)} />
								)}
							</div>
							{virtualizer.getVirtualItems().map(({ index, start }) => (
								<EditorAnimationTimelineItem
									key={getObjectKey(tracks[index]!)}
									track={tracks[index]!}
									top={start}
									height={rowHeight}
									scale={scale}
									view={view}
									animatable={animatable}
									canRemove={canAdd}
									moved={moved}
									editedKey={editedKey?.key}
									mark={menu && !menu.key && menu.track === tracks[index] ? menu.x : undefined}
								/>
							))}
						</div>
					</div>
				</ContextMenuTrigger>
				<ContextMenuContent>
					{menu && <MenuGroups groups={[getEntries(menu)]} report={(error) => tellFailure(editor, error)} />}
				</ContextMenuContent>
			</ContextMenu>
			<EditorAnimationTracker animationEditor={animationEditor} scale={scale} scroller={scroller} start={12} rulerHeight={rowHeight} />
		</>
	);
}
