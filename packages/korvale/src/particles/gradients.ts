import { type Color3, Color4 } from "../maths/color.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";

/** A point in a particle's life, from 0 (its birth) to 1 (its end), and a number there; with a second one anything in between. */
export class FactorGradient {
	constructor(
		public gradient: number,
		public factor1: number,
		public factor2?: number,
	) {}
}

export class ColorGradient {
	constructor(
		public gradient: number,
		public color1: Color4,
		public color2?: Color4,
	) {}
}

export class Color3Gradient {
	constructor(
		public gradient: number,
		public color: Color3,
	) {}
}

/** Editors move the points of a list without sorting them. */
export function sortGradients<T extends { gradient: number }>(points: readonly T[] | null): readonly T[] | null {
	if (!points || points.length === 0) {
		return null;
	}
	const isSorted = points.every((point, index) => index === 0 || points[index - 1]!.gradient <= point.gradient);
	return isSorted ? points : points.toSorted((a, b) => a.gradient - b.gradient);
}

/** Finds the points around a moment: the index of the later one, and the moment's share between both. */
export function locate(points: readonly { gradient: number }[], moment: number): { next: number; share: number } {
	let next = 0;
	while (next < points.length && points[next]!.gradient <= moment) {
		next++;
	}
	if (next === 0 || next === points.length) {
		span.next = Math.min(next, points.length - 1);
		span.share = 1;
		return span;
	}
	const [before, after] = [points[next - 1]!.gradient, points[next]!.gradient];
	span.next = next;
	span.share = after > before ? (moment - before) / (after - before) : 1;
	return span;
}

/** Asked for each particle in each frame: always the same record. */
const span = { next: 0, share: 0 };

/** `random`, from 0 to 1, is where this particle stands between the two numbers of each point. */
export function factorAt(points: readonly FactorGradient[], moment: number, random: number): number {
	const { next, share } = locate(points, moment);
	const at = ({ factor1, factor2 }: FactorGradient) => factor1 + ((factor2 ?? factor1) - factor1) * random;
	const after = at(points[next]!);
	return next === 0 || share === 1 ? after : at(points[next - 1]!) + (after - at(points[next - 1]!)) * share;
}

const factorRecord = ({ gradient, factor1, factor2 }: FactorGradient): PlainRecord => ({ gradient, factor1, factor2 });
const colorRecord = ({ gradient, color1, color2 }: ColorGradient): PlainRecord => ({
	gradient,
	color1: color1.asArray(),
	color2: color2?.asArray(),
});

export const serializeFactors = (points: FactorGradient[] | null): PlainRecord[] | undefined => points?.map(factorRecord);
export const serializeColors = (points: ColorGradient[] | null): PlainRecord[] | undefined => points?.map(colorRecord);
export const parseFactors = (records?: PlainRecord[]): FactorGradient[] | null =>
	records?.map(({ gradient, factor1, factor2 }) => new FactorGradient(gradient, factor1, factor2)) ?? null;
export const parseColors = (records?: PlainRecord[]): ColorGradient[] | null =>
	records?.map(
		({ gradient, color1, color2 }) => new ColorGradient(gradient, Color4.FromArray(color1), color2 ? Color4.FromArray(color2) : undefined),
	) ?? null;
