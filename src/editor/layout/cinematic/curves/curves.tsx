/*
 * Draws the value curves of the selected cinematic track as an SVG that can be panned, zoomed and
 * right-clicked, with switches that hide single channels. Pan, zoom, scale and hidden channels sit
 * in a mutable object held per session, outside React state, so code that changes them has to
 * trigger a redraw afterwards. Each render first brings the vertical scale up to date, then builds
 * one curve per channel from each pair of neighbouring keys. The curves lie in a group whose
 * transform carries pan and zoom, so sizes meant to stay the same on screen are divided by the
 * zoom.
 */
import { type CinematicTrack, type CinematicValueKey, getCinematicGroupLength, getCinematicValues } from "korvale-editor-tools";
import { X } from "lucide-react";
import { type PointerEvent, useLayoutEffect, useRef, useState } from "react";
import { cn } from "../../../../ui/class-names.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../../ui/context-menu.tsx";
import { type MenuEntry, MenuGroups } from "../../../../ui/menu-groups.tsx";
import { getObjectKey } from "../../../../ui/object-key.ts";
import { tellFailure } from "../../../tell-failure.ts";
import { isAngle } from "../../../timeline/animated-value.ts";
import { followDrag } from "../../../timeline/drag.ts";
import { scrub } from "../../../timeline/scrub.ts";
import { removeKey } from "../edits/keys.ts";
import { getCurve } from "../keys.ts";
import type { CinematicSession } from "../session.ts";
import { describeTrack } from "../target.ts";
import { CinematicEditorTracker } from "../time-cursor.tsx";
import { getKeyEntries } from "../timelines.tsx";
import { type End, getEditableProperties, getEditablePropertyValue, margin, type Point } from "./geometry.ts";
import { CinematicEditorPropertyCurve } from "./segment.tsx";
import { CinematicEditorCurvesTicks } from "./ticks.tsx";

const channelNames = ["x", "y", "z", "w", "r", "g", "b", "a"];
const colors = [
	"rgb(255 80 80 / 0.5)",
	"rgb(80 220 80 / 0.5)",
	"rgb(90 130 255 / 0.5)",
	"color-mix(in srgb, var(--primary) 50%, transparent)",
];

/** The state of the curves pane, which is kept while the timelines are shown instead. */
export class CurvesView {
	/**
	 * Also the pixels per frame, since x inside the group is the frame number itself.
	 */
	zoom = 1;
	/** Where frame 0 and the middle of the values are; never right of the left edge. */
	x = 0;
	y = 0;
	/** Pixels per unit at zoom 1, computed for each selected track. */
	yScale = 1;
	/**
	 * The track that `yScale` belongs to. While it stays selected the scale is kept, so the curves
	 * aren't rescaled under the pointer as a value is dragged.
	 */
	scaledTrack: CinematicTrack | null = null;
	/** All values were 0 when the scale was computed, so it is computed again when the curves are next opened. */
	isFlat = false;
	/**
	 * Names such as "x" or "r", not tied to a track: a channel hidden here is also hidden on the
	 * next track selected.
	 */
	readonly hiddenChannels = new Set<string>();

	/** What lies at this point stays there. */
	zoomBy(wheel: number, { x, y }: Point): void {
		// Steps multiply: a wheel of -100 gives 1.12 times the zoom, and so do ten of -10.
		const next = this.zoom * 1.12 ** (-wheel / 100); // trackpads send many small steps
		// A step that would leave the range is dropped whole, so zoom and pan stay in agreement.
		if (next >= 0.1 && next <= 20) {
			const scale = next / this.zoom;
			// With zoom going from 1 to 1.12, `this.x` at -100 and the pointer at 200, the
			// distance of 300 grows to 336 and x becomes -136. When zooming out, the limit of 0
			// wins over keeping the point in place.
			Object.assign(this, { zoom: next, x: Math.min(0, x - (x - this.x) * scale), y: y - (y - this.y) * scale });
		}
	}
}

/**
 * Weak keys: a view lasts as long as its session and doesn't keep it alive.
 */
const views = new WeakMap<CinematicSession, CurvesView>();

/**
 * Returns the same object at each call for a session. The layout effect depends on that, or it
 * would be set up again at every render.
 */
function getView(session: CinematicSession): CurvesView {
	const view = views.get(session) ?? new CurvesView();
	views.set(session, view);
	return view;
}

/** Initially, the largest value of the selected track is at half the height. If all are 0, there is room for half a turn. */
export function computeYScale(view: CurvesView, track: CinematicTrack | null, height: number): void {
	// The height is 0 until the surface has been measured. Returning before the track is recorded
	// leaves the scale to be computed once there is a height.
	if (height <= 0 || track === view.scaledTrack) {
		return;
	}
	view.scaledTrack = track;
	const keys = (track && getCurve(track)?.keys) ?? [];
	// One key alone draws no curve, so it counts as flat. Of a cut, the half after it is taken.
	const numbers = keys.length < 2 ? [] : keys.flatMap((key) => getEditableProperties(getCinematicValues(key).at(-1)!, "value"));
	const max = numbers
		.filter(({ property }) => !view.hiddenChannels.has(property))
		.reduce((max, channel) => Math.max(max, Math.abs(getEditablePropertyValue(channel))), 0);
	view.isFlat = max === 0;
	// For an angle in a pane 400 high this is about 63.7 pixels per radian, which puts half a turn
	// 200 pixels from the middle, at the edge.
	const flatScale = isAngle(track?.propertyPath) ? height / (2 * Math.PI) : 1;
	// A largest value of 5 in a pane 400 high gives 400 / 20 = 20 pixels per unit, so 5 is drawn
	// 100 pixels from the middle.
	view.yScale = view.isFlat ? flatScale : height / (4 * max);
}

export function CinematicEditorCurves({ session }: { session: CinematicSession }) {
	const surface = useRef<SVGSVGElement>(null);
	const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
	// Where the menu was opened, with the key if that was on a point. Null while it is closed.
	const [menu, setMenu] = useState<{ frame: number; key?: CinematicValueKey | undefined } | null>(null);
	const { selectedTrack: track } = session.view;
	const view = getView(session);
	const { zoom } = view;
	// React doesn't notice changes to the mutable view; this empty change to the session's view is
	// what brings them to the screen.
	const redraw = () => session.setView({});

	useLayoutEffect(() => {
		const sizes = new ResizeObserver(([entry]) => setSize(entry!.contentRect));
		sizes.observe(surface.current!);
		return () => {
			sizes.disconnect();
			// Clearing the track gets past the early return in `computeYScale` at the next
			// opening.
			view.scaledTrack = view.isFlat ? null : view.scaledTrack;
		};
	}, [view]);
	// Has to run before the elements below are created, because they read `view.yScale`.
	computeYScale(view, track, height);

	// Pixels from the corner of the SVG, not of the padded element that listens, so an unpanned
	// frame 0 is at x 0.
	const locate = (event: { clientX: number; clientY: number }) => {
		const { left, top } = surface.current!.getBoundingClientRect();
		return { x: event.clientX - left, y: event.clientY - top };
	};
	// Undoes the group's transform: with the view at -100 and zoom 2, a pointer at 50 is on frame
	// (50 + 100) / 2 = 75. The result isn't rounded, and can be negative over the left margin.
	const getFrame = (event: { clientX: number; clientY: number }) => (locate(event).x - view.x) / view.zoom;

	// The middle button, or the primary one with Alt, pans; the primary one alone scrubs. Points
	// and handles stop their own presses, which therefore don't arrive here.
	const press = (event: PointerEvent) => {
		if (event.button === 1 || (event.button === 0 && event.altKey)) {
			// The pan at the time of the press. Moves are added to it as whole distances, which is
			// why `move(0, 0)` restores it on cancel.
			const { x, y } = view;
			const move = (right: number, down: number) => {
				Object.assign(view, { x: Math.min(0, x + right), y: y + down });
				redraw();
			};
			followDrag(event.nativeEvent, { move, finish() {}, cancel: () => move(0, 0) }, { isImmediate: true, cursor: "grabbing" });
		} else if (event.button === 0) {
			scrub(session, event.nativeEvent, getFrame(event), view.zoom);
		}
	};

	const getEntries = (): MenuEntry[][] => {
		if (!menu || !track) {
			return [];
		}
		const { key } = menu;
		return key
			? [[{ text: "Remove", icon: X, isDestructive: true, run: () => removeKey(session, track, key) }]]
			: getKeyEntries(session, track, menu.frame);
	};

	return (
		<ContextMenu onOpenChange={(isOpen) => !isOpen && setMenu(null)}>
			<ContextMenuTrigger asChild>
				<div
					data-testid="curves"
					className="relative min-w-0 flex-1 select-none overflow-clip"
					style={{ paddingLeft: margin }}
					onPointerDown={press}
					onWheel={(event) => {
						// The latest zoom: on a busy machine, several wheel events arrive before the next frame.
						view.zoomBy(event.deltaY, locate(event));
						redraw();
					}}
					onContextMenu={(event) => {
						// The circle's own handler runs first as the event bubbles up, and this
						// relies on the session having its key by now. The attribute is tested by
						// presence, as its value may be "0".
						const isOnPoint = (event.target as Element).hasAttribute("data-point");
						const key = isOnPoint ? (session.view.editedKey?.key as CinematicValueKey) : undefined; // the point has chosen it
						setMenu({ frame: getFrame(event), key });
					}}
				>
					<svg ref={surface} className="size-full overflow-visible" aria-label="Curves">
						<g transform={`translate(${view.x} ${view.y}) scale(${zoom})`}>
							<CinematicEditorCurvesTicks width={width} height={height} view={view} />
							{track && height > 0 && <Curves session={session} track={track} view={view} height={height} />}
						</g>
					</svg>
					<CinematicEditorTracker session={session} scale={zoom} translationX={margin + view.x} />
					{track && (
						<div data-testid="curves-track" className="pointer-events-none absolute top-1 right-2 z-30 text-muted-foreground">
							{describeTrack(track)}
						</div>
					)}
					{track?.keyFrameAnimations && <Channels keys={track.keyFrameAnimations} view={view} redraw={redraw} />}
				</div>
			</ContextMenuTrigger>
			<ContextMenuContent>
				<MenuGroups groups={getEntries()} report={(error) => tellFailure(session.editor, error)} />
			</ContextMenuContent>
		</ContextMenu>
	);
}

interface CurvesProps {
	session: CinematicSession;
	track: CinematicTrack;
	view: CurvesView;
	height: number;
}

/**
 * Makes one segment for each shown channel of each pair of neighbouring keys, and lays the
 * animation groups as bars across the middle.
 */
function Curves({ session, track, view, height }: CurvesProps) {
	const { zoom, yScale, hiddenChannels } = view;
	const keys = getCurve(track)?.keys ?? [];
	const editedKey = session.view.editedKey?.key;
	// Segments at most one index away show their handles: for key 3 these are segments 2, 3 and 4.
	// It is -1 if the edited key isn't in this curve, and then none do.
	const editedIndex = keys.indexOf(editedKey as CinematicValueKey);
	const segments = keys.slice(0, -1).flatMap((key, index) => {
		const next = keys[index + 1]!;
		// A curve leaves from the last half of its first key and arrives at the first half of the
		// next. At a cut from -3 to 50, one segment ends at -3 and the following one starts at 50.
		const [from, to] = [getCinematicValues(key).at(-1)!, getCinematicValues(next)[0]!];
		const [values, nextValues] = [getEditableProperties(from, "value"), getEditableProperties(to, "value")];
		// A missing tangent gives an empty list, so the end gets `undefined`: it is drawn flat and
		// has no handle.
		const [tangents, nextTangents] = [getEditableProperties(from, "outTangent"), getEditableProperties(to, "inTangent")];
		return values.flatMap((value, channel) => {
			const nextValue = nextValues[channel];
			// Hidden channels are skipped here, not filtered out earlier, so `channel` still
			// counts them and the others keep their colours.
			if (!nextValue || hiddenChannels.has(value.property)) {
				return [];
			}
			const start: End = { key, half: from, value, tangent: tangents[channel] };
			const end: End = { key: next, half: to, value: nextValue, tangent: nextTangents[channel] };
			return (
				<CinematicEditorPropertyCurve
					key={`${getObjectKey(key)} ${value.property}`}
					session={session}
					track={track}
					color={values.length > 1 ? colors[channel]! : "var(--foreground)"}
					zoom={zoom}
					height={height}
					yScale={yScale}
					start={start}
					end={end}
					// A normal key shares its point with the previous segment. A cut has two points, one for each half.
					hasFirstPoint={index === 0 || key.type === "cut"}
					hasHandles={editedIndex >= 0 && Math.abs(editedIndex - index) <= 1}
					editedKey={editedKey}
				/>
			);
		});
	});
	// The bars come first so that curves and points lie over them.
	return (
		<>
			{track.animationGroups?.map((key) => (
				<rect
					key={getObjectKey(key)}
					x={key.frame}
					y={height / 2 - 8 / zoom}
					width={getCinematicGroupLength(key)}
					height={16 / zoom}
					rx={8 / zoom}
					fill="orange"
					stroke="black"
					strokeWidth={1 / zoom}
					opacity={0.35}
				/>
			))}
			{segments}
		</>
	);
}

/** Switches for the channels of the track's values. */
function Channels({ keys, view, redraw }: { keys: readonly CinematicValueKey[]; view: CurvesView; redraw(): void }) {
	const value = keys[0] && getCinematicValues(keys[0])[0]!.value;
	// Filtering makes the index start at 0 for r as it does for x, so both take the first colour.
	// A number has no switches.
	const names = typeof value === "object" && value !== null ? channelNames.filter((name) => name in value) : [];
	// Without stopping the press, a click on a switch would also scrub the time.
	return (
		<div className="absolute right-2 bottom-2 z-30 flex gap-1" onPointerDown={(event) => event.stopPropagation()}>
			{names.map((name, index) => {
				const isShown = !view.hiddenChannels.has(name);
				return (
					<button
						key={name}
						type="button"
						role="switch"
						aria-checked={isShown}
						className={cn(
							"rounded-full px-3 py-0.5 font-medium uppercase opacity-35 hover:opacity-100",
							isShown ? "text-white" : "line-through",
						)}
						style={{ background: isShown ? colors[index] : "var(--muted)" }}
						onClick={() => {
							// The vertical scale stays as it is, since the track hasn't changed.
							view.hiddenChannels[isShown ? "add" : "delete"](name);
							redraw();
						}}
					>
						{name}
					</button>
				);
			})}
		</div>
	);
}
