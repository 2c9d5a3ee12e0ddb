/*
 * Draws one channel's curve between two neighbouring keys and lets its points and tangent handles
 * be dragged. For drawing, the two ends become Bézier points in frames and scaled values, which
 * are then flipped because SVG counts y downwards. A drag goes the other way: it turns pointer
 * distances into frames and value units, writes them through the ends and has a `CurveDrag` follow
 * each move. That object gets a callback that notes the old numbers and returns a function to put
 * them back, and each drag ends in its `finish` or `cancel`.
 */
import type { CinematicTrack } from "korvale-editor-tools";
import type { PointerEvent } from "react";
import { isColor3, isColor4 } from "../../../../tools/guards/math.ts";
import { followDrag } from "../../../timeline/drag.ts";
import { toWholeFrame } from "../../../timeline/frames.ts";
import { CurveDrag } from "../edits/drags.ts";
import { getKeyFrame, setKeyFrame } from "../keys.ts";
import type { CinematicSession } from "../session.ts";
import {
	convertBezierToTangents,
	type End,
	getEditablePropertyValue,
	getSegment,
	type Point,
	setEditablePropertyValue,
	valueToSVGY,
} from "./geometry.ts";

/** How the surface shows values: pixels per frame, its height, and pixels per unit at zoom 1. */
export interface Scales {
	/**
	 * The surrounding group applies this to both axes, so sizes in screen pixels and pointer
	 * distances are divided by it.
	 */
	zoom: number;
	height: number;
	/**
	 * With 20 here and zoom 2, one unit takes 40 pixels on screen.
	 */
	yScale: number;
}

interface SegmentProps extends Scales {
	session: CinematicSession;
	track: CinematicTrack;
	color: string;
	start: End;
	end: End;
	hasFirstPoint: boolean;
	hasHandles: boolean;
	editedKey: unknown;
}

/** One channel between two keys. */
export function CinematicEditorPropertyCurve(props: SegmentProps) {
	const { zoom, height, yScale, color, start, end, hasFirstPoint, hasHandles } = props;
	const bezier = getSegment(start, end, yScale);
	const toPoint = ({ x, y }: Point): Point => ({ x, y: valueToSVGY(y, height) });
	const [p0, p1, c1, c2] = [bezier.p0, bezier.p1, bezier.c1, bezier.c2].map(toPoint) as [Point, Point, Point, Point];
	// Each handle sits on the control point itself, and a side whose key has no tangent gets none.
	const sides = [
		{ name: "out", own: start, from: p0, to: c1 },
		{ name: "in", own: end, from: p1, to: c2 },
	] as const;
	// The point component takes its key from `end`, so the first point must override that prop
	// after the spread.
	return (
		<>
			<path
				d={`M ${p0.x} ${p0.y} C ${c1.x} ${c1.y} ${c2.x} ${c2.y} ${p1.x} ${p1.y}`}
				fill="none"
				stroke={color}
				strokeWidth={2 / zoom}
				className="pointer-events-none"
			/>
			{hasFirstPoint && <CinematicEditorPropertyPoint {...props} end={start} point={p0} />}
			<CinematicEditorPropertyPoint {...props} point={p1} />
			{sides.map(
				({ name, own, from, to }) =>
					hasHandles &&
					own.tangent && (
						<g key={name}>
							<line
								x1={from.x}
								y1={from.y}
								x2={to.x}
								y2={to.y}
								stroke={color}
								strokeWidth={2 / zoom}
								strokeDasharray={4 / zoom}
								className="pointer-events-none"
							/>
							<circle
								cx={to.x}
								cy={to.y}
								r={10 / zoom}
								fill="var(--border)"
								stroke={color}
								strokeWidth={2 / zoom}
								className="cursor-pointer"
								role="button"
								aria-label={`${name === "out" ? "Out" : "In"} tangent, frame ${getKeyFrame(own.key)}`}
								onPointerDown={(event) => dragHandle(event, props, name, { c1, c2 })}
							/>
						</g>
					),
			)}
		</>
	);
}

/** Follows the pointer up and down. The other control point stays where it is. */
function dragHandle(event: PointerEvent, props: SegmentProps, side: "in" | "out", { c1, c2 }: { c1: Point; c2: Point }): void {
	// Stopped before the button is looked at, so a middle press on a handle doesn't pan the pane
	// either.
	event.stopPropagation();
	if (event.button !== 0) {
		return;
	}
	const { session, track, start, end, zoom, height, yScale } = props;
	const tangent = (side === "out" ? start : end).tangent!; // there is no handle without one
	const drag = new CurveDrag(session, track, () => {
		const value = getEditablePropertyValue(tangent);
		return () => setEditablePropertyValue(tangent, value);
	});
	// Turns a drawn point back into value units: with height 400, yScale 20 and y 100 it is (200 -
	// 100) / 20 = 5, and moved down by 20 it is 4.
	const toValue = ({ x, y }: Point, moved: number): Point => ({ x, y: (height / 2 - y - moved) / yScale });
	const endOf = ({ key, value }: End): Point => ({ x: getKeyFrame(key), y: getEditablePropertyValue(value) });
	followDrag(
		event.nativeEvent,
		{
			move(_, down) {
				// The control points are those of the press and `down` is the whole distance
				// since, so moves don't add up. For keys at frames 0 and 30 with a first value of
				// 0, an outgoing control point at 5 gives a slope of 3 * 5 / 30 = 0.5 per frame.
				const tangents = convertBezierToTangents({
					p0: endOf(start),
					p1: endOf(end),
					c1: toValue(c1, side === "out" ? down / zoom : 0),
					c2: toValue(c2, side === "in" ? down / zoom : 0),
				});
				// Writes the dragged side alone; the slope computed for the other side is dropped.
				setEditablePropertyValue(tangent, tangents[side === "out" ? "outTangent" : "inTangent"]!); // both control points were given
				drag.follow();
			},
			finish: (hasMoved) => (hasMoved ? drag.finish() : drag.cancel()),
			cancel: () => drag.cancel(),
		},
		{ cursor: "move" },
	);
}

/** The whole key moves in time, and this channel in its value. */
function CinematicEditorPropertyPoint({ session, track, end, zoom, yScale, point, editedKey }: SegmentProps & { point: Point }) {
	const { key, half, value } = end;
	const press = (event: PointerEvent) => {
		event.stopPropagation();
		if (event.button !== 0) {
			return;
		}
		// Taken once at the press, as each move is measured from there.
		const [startFrame, startValue] = [half.frame, getEditablePropertyValue(value)];
		const isColor = isColor3(half.value) || isColor4(half.value);
		// Notes frame and number together, because a move changes both.
		const drag = new CurveDrag(session, track, () => {
			const [frame, number] = [getKeyFrame(key), getEditablePropertyValue(value)];
			return () => {
				setKeyFrame(key, frame);
				setEditablePropertyValue(value, number);
			};
		});
		followDrag(
			event.nativeEvent,
			{
				move(right, down) {
					// Down on screen means less: with zoom 2 and yScale 20, 80 pixels down take
					// off 80 / 2 / 20 = 2 units.
					const moved = startValue - down / zoom / yScale;
					// Colour channels stay between 0 and 1; other values have no limit.
					setEditablePropertyValue(value, isColor ? Math.min(1, Math.max(0, moved)) : moved);
					// With zoom 2, 30 pixels to the right are 15 frames.
					setKeyFrame(key, toWholeFrame(startFrame + right / zoom));
					drag.follow();
				},
				finish(hasMoved) {
					// A click without movement cancels the drag but still chooses the key, which
					// makes its tangent handles appear.
					hasMoved ? drag.finish() : drag.cancel();
					session.editKey({ key, track });
				},
				cancel: () => drag.cancel(),
			},
			{ cursor: "move" },
		);
	};
	// The pane's context menu recognises a point by `data-point` and reads the key that
	// `onContextMenu` has chosen here.
	return (
		<circle
			cx={point.x}
			cy={point.y}
			r={10 / zoom}
			fill="var(--primary)"
			stroke={key === editedKey ? "orange" : "none"}
			strokeWidth={4 / zoom}
			className="cursor-pointer"
			role="button"
			aria-label={`${value.property}, frame ${half.frame}`}
			onPointerDown={press}
			onDoubleClick={() => session.setCurrentTime(getKeyFrame(key))}
			onContextMenu={() => session.editKey({ key, track })}
			data-point={half.frame}
		/>
	);
}
