import type { Bone } from "korvale";
import type { RagdollTemplateBody } from "./bodies.ts";
import { add, axes, scale, subtract, type Triple } from "./triple.ts";

/** The few vertices beyond these shares belong to hair, clothes and accessories. */
const lowPercentile = 0.03;
const highPercentile = 0.97;
/** Leaves a gap between neighbours, which would tremble if they touched. */
const extentsFactor = 0.9;
/** A body with fewer vertices gets the size of its bone. */
const minimumPointCount = 16;
const maxPasses = 4;

/** Where a bone is in the world. */
export type GetBonePosition = (bone: Bone) => Triple;

export function computeCharacterHeight(bodies: readonly RagdollTemplateBody[], [x, y, z]: Triple, pointsCount: number): number {
	let [lowest, highest] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
	for (const { points, position } of bodies) {
		const positions = pointsCount > 0 ? points : position;
		for (let at = 0; at + 2 < positions.length; at += 3) {
			const height = positions[at]! * x + positions[at + 1]! * y + positions[at + 2]! * z;
			lowest = Math.min(lowest, height);
			highest = Math.max(highest, height);
		}
	}
	const height = highest - lowest;
	return Number.isFinite(height) && height > 0 ? height : 1;
}

const getPercentile = (sorted: Float64Array, share: number) => sorted[Math.round(share * (sorted.length - 1))]!;

/** Fits the box of a body to its vertices, and then releases these. */
export function fitBox(body: RagdollTemplateBody, getBonePosition: GetBonePosition, minimumHalfExtent: number): void {
	const { points } = body;
	body.points = [];
	const count = points.length / 3;
	if (count < minimumPointCount) {
		fitBoxOnBones(body, getBonePosition, minimumHalfExtent);
		return;
	}
	const values = new Float64Array(count);
	for (const axis of axes) {
		for (let i = 0; i < count; i++) {
			values[i] = points[i * 3 + axis]!;
		}
		values.sort();
		const [low, high] = [getPercentile(values, lowPercentile), getPercentile(values, highPercentile)];
		body.center[axis] = (low + high) / 2;
		body.halfExtents[axis] = Math.max(minimumHalfExtent, (high - low) * 0.5 * extentsFactor);
	}
}

function fitBoxOnBones(body: RagdollTemplateBody, getBonePosition: GetBonePosition, minimumHalfExtent: number): void {
	const { bone, parent, position } = body;
	const ends = bone.children.map(getBonePosition);
	const end =
		ends.length > 0
			? scale(
					ends.reduce((sum, end) => add(sum, end)),
					1 / ends.length,
				)
			: parent
				? add(position, subtract(position, parent.position), 0.5)
				: position;
	const segment = subtract(end, position);
	const radius = Math.max(minimumHalfExtent, 0.2 * Math.hypot(...segment));
	body.center = add(position, segment, 0.5);
	body.halfExtents = segment.map((length) => Math.abs(length) * 0.5 + radius) as Triple;
}

/** The skeleton follows the root body, so the centre of its box must be at its bone. Otherwise, the whole skeleton would be shifted. */
export function centerRootBox({ center, halfExtents, position }: RagdollTemplateBody): void {
	for (const axis of axes) {
		halfExtents[axis] += Math.abs(center[axis] - position[axis]);
		center[axis] = position[axis];
	}
}

/** Bodies that overlap push each other away as soon as the character falls, unless a joint holds them together. */
export function resolveOverlaps(bodies: readonly RagdollTemplateBody[], minimumHalfExtent: number): void {
	for (let pass = 0; pass < maxPasses; pass++) {
		let isResolved = true;
		for (const [index, first] of bodies.entries()) {
			for (const second of bodies.slice(index + 1)) {
				isResolved = !shrinkWhereOverlapping(first, second, minimumHalfExtent) && isResolved;
			}
		}
		if (isResolved) {
			return;
		}
	}
}

function shrinkWhereOverlapping(first: RagdollTemplateBody, second: RagdollTemplateBody, minimumHalfExtent: number): boolean {
	if (first.parent === second || second.parent === first) {
		return false;
	}
	const overlaps = axes.map(
		(axis) => first.halfExtents[axis] + second.halfExtents[axis] - Math.abs(first.center[axis] - second.center[axis]),
	);
	const min = Math.min(...overlaps);
	if (min <= 0) {
		return false;
	}
	const axis = overlaps.indexOf(min) as 0 | 1 | 2;
	const shrink = min * 0.5 + 0.1 * minimumHalfExtent;
	for (const { halfExtents } of [first, second]) {
		halfExtents[axis] = Math.max(minimumHalfExtent, halfExtents[axis] - shrink);
	}
	return true;
}
