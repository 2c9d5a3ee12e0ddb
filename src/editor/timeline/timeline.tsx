import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../ui/context-menu.tsx";
import { type MenuEntry, MenuGroups } from "../../ui/menu-groups.tsx";
import { getObjectKey } from "../../ui/object-key.ts";
import type { EditorWindow } from "../editor-window.ts";
import { tellFailure } from "../tell-failure.ts";
import type { Clock } from "./clock.ts";
import { TimelineGrid } from "./look.tsx";
import { Ruler } from "./ruler.tsx";
import { useNewcomer } from "./use-newcomer.ts";
import { useSteadyZoom } from "./use-steady-zoom.ts";
import { useView } from "./use-view.ts";

/** Pixels from the names to frame 0: the keys there have room. */
export const timelineMargin = 12;

export interface KeyOfTrack<Track, Key> {
	track: Track;
	key: Key;
}

export interface RowPosition {
	index: number;
	/** Pixels from the first row. */
	top: number;
	/** The keys in view, in pixels from frame 0. */
	view: { from: number; to: number };
	/** The frame for which a menu is open here. */
	asked: number | undefined;
}

interface TimelineProps<Track extends object, Key extends object> {
	editor: EditorWindow;
	clock: Clock;
	label: string;
	/** Pixels per frame. */
	scale: number;
	lastFrame: number;
	/** The scroll position in pixels. It is stored while something else is shown in place of the timeline. */
	scrolled: { left: number; top: number };
	/** Pixels: of the names, and of a row or the ruler. */
	namesWidth: number;
	rowHeight: number;
	tracks: readonly Track[];
	getKeys(track: Track): readonly Key[];
	getKeyFrame(key: Key): number;
	/** Above the names, and on the ruler. */
	header: ReactNode;
	cursorHead: ReactNode;
	/**
	 * Its element must have its index as `data-track`, and those of its keys `data-key`. Both are found by `data-shown`, which
	 * holds the result of `getObjectKey`. Elements beside the keys have `data-names`.
	 */
	drawRow(track: Track, position: RowPosition): ReactNode;
	/** Over the rows, with frame 0 at the left edge. */
	children: ReactNode;
	/** `frame`: under the pointer, maybe before the first one. */
	press(event: PointerEvent, pressed: KeyOfTrack<Track, Key> | null, frame: number): void;
	/** By a click; null beside the keys. */
	choose(chosen: KeyOfTrack<Track, Key> | null): void;
	hover?(hovered: KeyOfTrack<Track, Key> | null): void;
	/** By the wheel, with Ctrl. */
	zoom?(scale: number): void;
	getEntries(track: Track, key: Key | undefined, frame: number): MenuEntry[][];
}

/** The object, not its index: after an undo, the rows are only updated in the next frame. */
function findShown<T extends object>(element: Element | null, list: readonly T[]): T | undefined {
	const shown = Number(element?.getAttribute("data-shown"));
	return shown ? list.find((one) => getObjectKey(one) === shown) : undefined;
}

/**
 * What the timelines of animations and cinematics have in common: rows of tracks below a ruler, a tooltip for keys, and the
 * context menu. Each defines itself what its rows show and what a press does. The name and the keys of a track are in one row, so
 * they always stay aligned: names are sticky at the left edge, and the ruler at the top.
 */
export function Timeline<Track extends object, Key extends object>(props: TimelineProps<Track, Key>) {
	const { clock, scale, scrolled, namesWidth, rowHeight, tracks } = props;
	const scroller = useRef<HTMLDivElement>(null);
	const content = useRef<HTMLDivElement>(null);
	const pointedFrame = useRef<number | null>(null);
	const [menu, setMenu] = useState<{ track: Track; key: Key | undefined; frame: number } | null>(null);
	const view = useView(scroller);
	const virtualizer = useVirtualizer({
		count: tracks.length,
		getScrollElement: () => scroller.current,
		estimateSize: () => rowHeight,
		paddingStart: rowHeight,
		overscan: 1,
	});
	useLayoutEffect(() => {
		scroller.current!.scrollTo(scrolled);
	}, [scrolled]);
	useNewcomer(scroller, tracks, rowHeight);
	useSteadyZoom({ scroller, content, scale, getTime: () => clock.shownTime, scrolled, pointed: pointedFrame });

	const getFrame = ({ clientX }: { clientX: number }) => (clientX - content.current!.getBoundingClientRect().left) / scale;

	// React also passes on events of menus and tooltips, which are elsewhere on the page. A press directly on the scroller can
	// only be on its scroll bars.
	const isBesideNames = (target: EventTarget): target is Element =>
		target instanceof Element && target !== scroller.current && scroller.current!.contains(target) && !target.closest("[data-names]");

	const find = ({ target }: { target: EventTarget }): { track?: Track | undefined; key?: Key | undefined } => {
		if (!isBesideNames(target)) {
			return {};
		}
		const track = findShown(target.closest("[data-track]"), tracks);
		return { track, key: track && findShown(target.closest("[data-key]"), props.getKeys(track)) };
	};

	const findKey = (event: { target: EventTarget }): KeyOfTrack<Track, Key> | null => {
		const { track, key } = find(event);
		return track && key ? { track, key } : null;
	};

	return (
		<ContextMenu onOpenChange={(isOpen) => !isOpen && setMenu(null)}>
			<ContextMenuTrigger asChild>
				<div
					ref={scroller}
					role="grid"
					aria-label={props.label}
					tabIndex={-1}
					// A click into the panel changes `--selected`, which would restyle thousands of keys. None of them shows it.
					className="isolate h-full select-none overflow-auto outline-none [--selected:var(--selection)]"
					onPointerDown={(event) => {
						if (event.button === 0 && isBesideNames(event.target)) {
							props.press(event.nativeEvent, findKey(event), getFrame(event));
						}
					}}
					onWheel={(event) => {
						const next = Math.min(10, Math.max(0.1, scale + event.deltaY * 0.001));
						if (props.zoom && (event.ctrlKey || event.metaKey) && next !== scale) {
							pointedFrame.current = getFrame(event);
							props.zoom(next);
						}
					}}
					onScroll={({ currentTarget }) => {
						scrolled.left = currentTarget.scrollLeft;
						scrolled.top = currentTarget.scrollTop;
					}}
					onClick={(event) => props.choose(findKey(event))}
					onDoubleClick={(event) => {
						const { key } = find(event);
						if (key) {
							clock.setCurrentTime(props.getKeyFrame(key));
						}
					}}
					onPointerOver={(event) => props.hover?.(findKey(event))}
					onPointerLeave={() => props.hover?.(null)}
					onContextMenu={(event) => {
						const { track, key } = find(event);
						if (track) {
							setMenu({ track, key, frame: getFrame(event) });
						} else {
							event.preventDefault();
						}
					}}
				>
					<div className="relative min-h-full w-max min-w-full" style={{ height: virtualizer.getTotalSize() }}>
						<div className="sticky top-0 z-40 flex border-b bg-muted" style={{ height: rowHeight }}>
							<div data-names className="sticky left-0 z-30 shrink-0 border-r bg-muted" style={{ width: namesWidth }}>
								{props.header}
							</div>
							<div ref={content} className="relative grow" style={{ marginLeft: timelineMargin, minWidth: props.lastFrame * scale }}>
								<Ruler scale={scale} from={view.from} to={view.to} />
								{props.cursorHead}
							</div>
						</div>
						<TimelineGrid scale={scale} style={{ left: namesWidth + timelineMargin, top: rowHeight }} />
						{virtualizer.getVirtualItems().map(({ index, start }) => {
							const track = tracks[index]!;
							const asked = menu && !menu.key && menu.track === track ? menu.frame : undefined;
							return props.drawRow(track, { index, top: start, view, asked });
						})}
						<div
							className="pointer-events-none absolute right-0 bottom-0 z-20"
							style={{ left: namesWidth + timelineMargin, top: rowHeight }}
						>
							{props.children}
						</div>
					</div>
				</div>
			</ContextMenuTrigger>
			<ContextMenuContent>
				{menu && (
					<MenuGroups groups={props.getEntries(menu.track, menu.key, menu.frame)} report={(error) => tellFailure(props.editor, error)} />
				)}
			</ContextMenuContent>
		</ContextMenu>
	);
}
