import type { CinematicValue, CinematicValueKey } from "korvale-editor-tools";
import { isColor3, isColor4, isVector2, isVector3 } from "../../../../tools/guards/math.ts";
import { getKeyFrame } from "../keys.ts";

/** One number of a key, together with the object that holds it, so that drags can write it. */
export interface EditableProperty {
	rootObject: Record<string, number>;
	property: string;
}

const channels: [is: (value: unknown) => boolean, names: string[]][] = [
	[isVector2, ["x", "y"]],
	[isVector3, ["x", "y", "z"]],
	[isColor3, ["r", "g", "b"]],
	[isColor4, ["r", "g", "b", "a"]],
];

/** The names of a value's components that can be edited one by one. */
export const getChannels = (value: unknown): readonly string[] => channels.find(([is]) => is(value))?.[1] ?? [];

/** The channels of a key's value, or of a tangent. None where it is missing, and for values without curves: quaternions and matrices. */
export function getEditableProperties(key: CinematicValue, part: "value" | "inTangent" | "outTangent"): EditableProperty[] {
	const held = key[part];
	if (held === null || held === undefined) {
		return [];
	}
	if (typeof key.value === "number") {
		return [{ rootObject: key as unknown as Record<string, number>, property: part }];
	}
	return getChannels(key.value).map((property) => ({ rootObject: held as Record<string, number>, property })); // of the value's type
}

export const getEditablePropertyValue = ({ rootObject, property }: EditableProperty): number => rootObject[property]!;

export function setEditablePropertyValue({ rootObject, property }: EditableProperty, value: number): void {
	rootObject[property] = value;
}

/** The distance from the edge of the pane to frame 0, in pixels: enough to show the points there. */
export const margin = 12;

/** On the surface, values increase upwards from the middle. */
export const valueToSVGY = (value: number, height: number): number => height / 2 - value;

export interface Point {
	x: number;
	y: number;
}

interface Ends {
	frame1: number;
	frame2: number;
	value1: number;
	value2: number;
	/** The slope in value units per frame. Null: a straight line. */
	outTangent: number | null;
	inTangent: number | null;
}

/** Between two keys on one frame the slope would be infinite, so this one is used. */
const minDuration = 0.000001;

/** The control points are at one and two thirds of the time between the keys, so that the curve matches what is played. */
export function convertKeysToBezier({
	frame1,
	frame2,
	value1,
	value2,
	outTangent,
	inTangent,
}: Ends): Record<"p0" | "p1" | "c1" | "c2", Point> {
	const span = frame2 - frame1;
	const slope = (value2 - value1) / (span || minDuration);
	const third = span / 3;
	return {
		p0: { x: frame1, y: value1 },
		p1: { x: frame2, y: value2 },
		c1: { x: frame1 + third, y: value1 + third * (outTangent ?? slope) },
		c2: { x: frame2 - third, y: value2 - third * (inTangent ?? slope) },
	};
}

/** One half of a key, with one channel of its value and of the tangent on this side. */
export interface End {
	key: CinematicValueKey;
	half: CinematicValue;
	value: EditableProperty;
	tangent: EditableProperty | undefined;
}

/** One channel's curve between two keys, as it is played: a missing tangent is flat. */
export function getSegment(start: End, end: End, yScale: number) {
	const toPixels = (channel: EditableProperty | undefined) => (channel ? getEditablePropertyValue(channel) * yScale : 0);
	return convertKeysToBezier({
		frame1: getKeyFrame(start.key),
		frame2: getKeyFrame(end.key),
		value1: toPixels(start.value),
		value2: toPixels(end.value),
		outTangent: toPixels(start.tangent),
		inTangent: toPixels(end.tangent),
	});
}

export function convertBezierToTangents({ p0, p1, c1, c2 }: { p0: Point; p1: Point; c1?: Point; c2?: Point }): Ends {
	const span = p1.x - p0.x || minDuration;
	const slope = (p1.y - p0.y) / span;
	const toTangent = (tangent: number) => (Number.isFinite(tangent) ? tangent : slope);
	return {
		frame1: p0.x,
		value1: p0.y,
		frame2: p1.x,
		value2: p1.y,
		outTangent: c1 ? toTangent((3 * (c1.y - p0.y)) / span) : slope,
		inTangent: c2 ? toTangent((3 * (p1.y - c2.y)) / span) : slope,
	};
}
