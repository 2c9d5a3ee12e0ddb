import { useVirtualizer } from "@tanstack/react-virtual";
import type { Animation, AnimationKey } from "korvale";
import { Diamond, Plus, Trash2 } from "lucide-react";
import { type PointerEvent, useLayoutEffect, useRef, useState, type WheelEvent } from "react";
import { Button } from "../../../ui/button.tsx";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { type MenuEntry, MenuGroups } from "../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { type Animatable, addKeys, KeysMove, removeKey } from "../../edits/animation-tracks.ts";
import { tellFailure } from "../../tell-failure.ts";
import { followDrag } from "../../timeline/drag.ts";
import { getTickStep, toWholeFrame } from "../../timeline/frames.ts";
import { Ruler } from "../../timeline/ruler.tsx";
import { askForTrack } from "./add-track.tsx";
import type { EditorAnimation, TrackKey } from "./animation.tsx";
import { KeyFrameHint } from "./key-hint.tsx";
import { getLastFrame } from "./playback.ts";
import { EditorAnimationTracker, TimeLine } from "./time-cursor.tsx";
import { EditorAnimationTimelineItem } from "./track-row.tsx";

interface TimelineProps {
	animationEditor: EditorAnimation;
	animatable: Animatable | null;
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

/** The width of the part that is in view, and where it begins; in steps, so that few scrolls draw anything. */
function useView(scroller: React.RefObject<HTMLElement | null>) {
	const [view, setView] = useState({ left: 0, width: 0 });
	useLayoutEffect(() => {
		const element = scroller.current;
		if (!element) {
			return;
		}
		const step = 200;
		const look = () => {
			const left = Math.floor(element.scrollLeft / step) * step;
			const width = element.clientWidth;
			setView((last) => (last.left === left && last.width === width ? last : { left, width }));
		};
		const sizes = new ResizeObserver(look);
		sizes.observe(element);
		element.addEventListener("scroll", look, { passive: true });
		return () => {
			sizes.disconnect();
			element.removeEventListener("scroll", look);
		};
	}, [scroller]);
	return { from: view.left - 20, to: view.left + view.width + 220 };
}

export function EditorAnimationTimelinePanel(props: TimelineProps) {
	const { animatable, canAdd } = props;
	if (!animatable) {
		return <div className="grid h-full place-content-center text-muted-foreground">No object selected.</div>;
	}
	if (animatable.animations.length === 0) {
		return (
			<div className="flex h-full flex-col items-center justify-center gap-3 text-muted-foreground">
				No animations found on this object.
				<Button variant="secondary" disabled={!canAdd} onClick={() => askForTrack(animatable)}>
					<Plus /> Add Track
				</Button>
			</div>
		);
	}
	return <Tracks {...props} animatable={animatable} />;
}

/**
 * Names and keys of a track stand in one row, so they are level however one scrolls: the names stay at the left edge, the ruler
 * stays above.
 */
function Tracks({ animationEditor, animatable, scale, isLocked, canAdd }: TimelineProps & { animatable: Animatable }) {
	const { editor } = animationEditor.props;
	const { editedKey } = animationEditor.state;
	const scroller = useRef<HTMLDivElement>(null);
	const content = useRef<HTMLDivElement>(null);
	/** The click that ends a scrub leaves the key that is edited. */
	const isScrubbing = useRef(false);
	const [menu, setMenu] = useState<MenuPlace | null>(null);
	const [hinted, setHinted] = useState<TrackKey | null>(null);
	const [isMoving, setMoving] = useState(false);
	const view = useView(scroller);
	const tracks = animatable.animations;
	const width = getLastFrame(animatable) * scale;
	const virtualizer = useVirtualizer({
		count: tracks.length,
		getScrollElement: () => scroller.current,
		estimateSize: () => rowHeight,
		paddingStart: rowHeight,
		overscan: 4,
	});

	const getX = (event: { clientX: number }) => event.clientX - content.current!.getBoundingClientRect().left;

	const zoom = (event: WheelEvent) => {
		if (event.ctrlKey || event.metaKey) {
			anchor.current = { frame: getX(event) / scale, clientX: event.clientX };
			animationEditor.setState({ scale: Math.min(10, Math.max(0.1, scale + event.deltaY * 0.001)) });
		}
	};

	/** The frame under the pointer stays there. */
	const anchor = useRef<{ frame: number; clientX: number } | null>(null);
	useLayoutEffect(() => {
		if (anchor.current) {
			const { frame, clientX } = anchor.current;
			anchor.current = null;
			scroller.current!.scrollLeft += frame * scale - getX({ clientX });
		}
	});

	const find = ({ target }: { target: EventTarget }): Place | null => {
		// Menus and tooltips hang here, too, but stand elsewhere on the page.
		if (!(target instanceof Element) || !scroller.current!.contains(target)) {
			return null;
		}
		const indexOf = (name: string) => Number(target.closest(`[data-${name}]`)?.getAttribute(`data-${name}`) ?? -1);
		const track = tracks[indexOf("track")];
		return track ? { track, key: track.getKeys()[indexOf("key")] } : null;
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
		if (pressed) {
			moveKeys(event, pressed);
		} else {
			scrub(event);
		}
	};

	const scrub = (event: PointerEvent) => {
		animationEditor.stop();
		const before = animationEditor.currentTime;
		const start = Math.max(0, getX(event)) / scale;
		animationEditor.setCurrentTime(start);
		followDrag(event.nativeEvent, {
			move(pixels) {
				isScrubbing.current = true;
				animationEditor.setCurrentTime(toWholeFrame(start + pixels / scale));
			},
			finish: () => requestAnimationFrame(() => (isScrubbing.current = false)),
			cancel() {
				isScrubbing.current = false;
				animationEditor.setCurrentTime(before);
			},
		});
	};

	const moveKeys = (event: PointerEvent, pressed: TrackKey) => {
		const { key } = pressed;
		// Frame 0 is where a track begins.
		if (key.frame === 0 || isLocked) {
			return;
		}
		const keys = event.shiftKey ? tracks.flatMap((track) => track.getKeys().filter(({ frame }) => frame >= key.frame)) : [key];
		const move = new KeysMove(animatable, keys);
		setMoving(true);
		followDrag(event.nativeEvent, {
			move(pixels) {
				move.move((frame) => toWholeFrame(frame + pixels / scale));
				animationEditor.forceUpdate();
			},
			finish(hasMoved) {
				// After the click that follows the release: it may be one beside the key.
				requestAnimationFrame(() => {
					setMoving(false);
					animationEditor.setEditedKey(pressed);
					if (hasMoved) {
						move.finish();
					}
				});
			},
			cancel() {
				move.cancel();
				setMoving(false);
			},
		});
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
					onClick={(event) => {
						if (!isScrubbing.current) {
							animationEditor.setEditedKey(toTrackKey(find(event)));
						}
					}}
					onDoubleClick={(event) => {
						const key = find(event)?.key;
						if (key) {
							animationEditor.setCurrentTime(key.frame);
						}
					}}
					onPointerOver={(event) => !isMoving && hint(find(event))}
					onPointerLeave={() => !isMoving && hint(null)}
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
							<div
								data-names
								className="sticky left-0 z-10 flex w-60 shrink-0 items-center justify-between border-r bg-muted pr-1 pl-2 text-muted-foreground"
							>
								({tracks.length} tracks)
								<Button variant="ghost" size="icon-sm" title="Add Track" disabled={!canAdd} onClick={() => askForTrack(animatable)}>
									<Plus />
								</Button>
							</div>
							<div ref={content} className="relative ml-3 grow" style={{ minWidth: width }}>
								<Ruler scale={scale} from={view.from} to={view.to} />
								<EditorAnimationTracker animationEditor={animationEditor} scale={scale} />
							</div>
						</div>
						<div
							className="absolute right-0 bottom-0 left-63 opacity-60"
							style={{
								top: rowHeight,
								backgroundImage: "linear-gradient(to right, var(--border) 1px, transparent 1px)",
								backgroundSize: `${getTickStep(scale) * scale}px 100%`,
							}}
						>
							{hinted && (
								<KeyFrameHint frame={hinted.key.frame} left={hinted.key.frame * scale} top={rowHeight * tracks.indexOf(hinted.track)} />
							)}
						</div>
						<TimeLine animationEditor={animationEditor} scale={scale} top={rowHeight} />
						{virtualizer.getVirtualItems().map(({ index, start }) => (
							<EditorAnimationTimelineItem
								key={getObjectKey(tracks[index]!)}
								track={tracks[index]!}
								index={index}
								top={start}
								height={rowHeight}
								scale={scale}
								view={view}
								animatable={animatable}
								canRemove={canAdd}
								isMoving={isMoving}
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
	);
}
