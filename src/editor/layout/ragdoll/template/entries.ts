import { type Matrix, PhysicsConstraintType, type RagdollBodyConfiguration, Vector3 } from "korvale";
import type { RagdollTemplateBody } from "./bodies.ts";
import type { RagdollCharacterFrame } from "./frame.ts";
import { cross, dot, normalize, scale, subtract, type Triple } from "./triple.ts";

const unitAxes: readonly Triple[] = [
	[1, 0, 0],
	[0, 1, 0],
	[0, 0, 1],
];

const roundValue = (value: number) => Math.round(value * 10_000) / 10_000;
/** Adding 0 turns -0 into 0. */
const roundDegrees = (value: number) => Math.round(value) + 0;
const toVector = (axis: Triple) => (unitAxes.includes(axis) ? new Vector3(...axis) : new Vector3(...axis.map(roundValue)));

/** The coordinate axis closest to a direction, or the direction itself if none is close enough. */
export function snapAxis(direction: Triple, threshold: number, ignoreSign = false): Triple {
	const fits = (axis: Triple) => (ignoreSign ? Math.abs(dot(axis, direction)) : dot(axis, direction)) >= threshold;
	return unitAxes.find(fits) ?? direction;
}

export interface Hinge {
	axis: Triple;
	/** In degrees. */
	min: number;
	max: number;
}

/** An axis about which a positive angle moves the body in the direction in which it bends, with the limits of both directions. */
export function computeHinge(
	{ center, position, parent, definition }: RagdollTemplateBody,
	{ flexion, min, max }: NonNullable<RagdollTemplateBody["definition"]["hinge"]>,
	frame: RagdollCharacterFrame,
): Hinge {
	let segment = subtract(center, position);
	if (dot(segment, segment) < 1e-12 && parent) {
		segment = subtract(position, parent.position);
	}
	segment = normalize(segment);
	const directions = { forward: frame.forward, backward: scale(frame.forward, -1), up: frame.up, down: scale(frame.up, -1) };
	const direction = directions[flexion];
	if (definition.symmetricName === "Arms") {
		// The arm can be lowered to 10° from the body, and raised by 160° from there.
		const angle = (Math.acos(Math.min(1, Math.max(-1, dot(segment, direction)))) * 180) / Math.PI;
		[min, max] = [-Math.max(0, 160 - angle), Math.max(0, angle - 10)];
	}
	let axis = cross(segment, direction);
	axis = normalize(dot(axis, axis) < 1e-8 ? frame.left : axis);
	const snapped = snapAxis(axis, 0.97, true);
	return dot(snapped, axis) < 0 ? { axis: snapped, min: -max, max: -min } : { axis: snapped, min, max };
}

/** `boneToWorld` is of the body's bone, in the rest pose. */
export function createConfiguration(
	body: RagdollTemplateBody,
	boneToWorld: Matrix,
	frame: RagdollCharacterFrame,
): RagdollBodyConfiguration {
	const { bone, definition, halfExtents, mass, center, position, parent } = body;
	const [width, height, depth] = halfExtents.map((half) => roundValue(2 * half)) as Triple;
	const configuration: RagdollBodyConfiguration = {
		name: definition.name,
		bones: [bone.name],
		width,
		height,
		depth,
		mass,
		...getOffset(subtract(center, position), boneToWorld),
	};
	if (definition.hinge && parent) {
		const { axis, min, max } = computeHinge(body, definition.hinge, frame);
		configuration.joint = PhysicsConstraintType.HINGE;
		configuration.rotationAxis = toVector(axis);
		configuration.min = roundDegrees(min);
		configuration.max = roundDegrees(max);
	}
	return configuration;
}

/** The offset from the bone to the centre of the box, as a distance along an axis in the bone's space. */
function getOffset(offset: Triple, boneToWorld: Matrix): Pick<RagdollBodyConfiguration, "boxOffset" | "boneOffsetAxis"> {
	const length = Math.hypot(...offset);
	if (length <= 1e-6) {
		return { boxOffset: 0, boneOffsetAxis: Vector3.Up() };
	}
	const inWorld = new Vector3(...offset);
	const local = Vector3.TransformDirection(inWorld, boneToWorld.inverse()).normalize().asArray() as Triple;
	const snapped = snapAxis(local, 0.999);
	const along = Vector3.TransformDirection(new Vector3(...snapped), boneToWorld).normalize();
	return {
		boxOffset: roundValue(snapped === local ? length : inWorld.dot(along)),
		boneOffsetAxis: toVector(snapped),
	};
}

const isClose = (a = 0, b = 0) => Math.abs(a - b) <= Math.max(Math.abs(a), Math.abs(b)) * 0.1 + 1e-6;
const areLimitsClose = (a = 0, b = 0) => Math.abs(a - b) <= 2;

function isSameAxis(a: Vector3 | null | undefined, b: Vector3 | null | undefined): boolean {
	return a && b ? a.dot(b) >= 0.99 : !a && !b;
}

const sizes = ["width", "height", "depth", "boxOffset"] as const;

/** Whether a single entry can describe both sides, because their boxes and joints are the same. */
export function areSymmetrical(a: RagdollBodyConfiguration, b: RagdollBodyConfiguration): boolean {
	return (
		isSameAxis(a.boneOffsetAxis, b.boneOffsetAxis) &&
		isSameAxis(a.rotationAxis, b.rotationAxis) &&
		areLimitsClose(a.min, b.min) &&
		areLimitsClose(a.max, b.max) &&
		sizes.every((name) => isClose(a[name], b[name]))
	);
}

const left = "Left ";

/** `symmetricNames` are those of the left entries' rows. */
export function mergeSymmetricConfigurations(
	configurations: readonly RagdollBodyConfiguration[],
	symmetricNames: ReadonlyMap<RagdollBodyConfiguration, string>,
): RagdollBodyConfiguration[] {
	const merged = new Set<RagdollBodyConfiguration>();
	return configurations.flatMap((entry) => {
		if (merged.has(entry)) {
			return [];
		}
		const rest = entry.name?.startsWith(left) ? entry.name.slice(left.length) : null;
		const partner = rest !== null && configurations.find(({ name }) => name === `Right ${rest}`);
		if (!partner || !areSymmetrical(entry, partner)) {
			return [entry];
		}
		merged.add(partner);
		const means = sizes.map((name) => [name, roundValue(((entry[name] ?? 0) + (partner[name] ?? 0)) / 2)]);
		return [
			{
				...entry,
				...Object.fromEntries(means),
				name: symmetricNames.get(entry) ?? rest!, // there is a partner
				bones: [...(entry.bones ?? []), ...(partner.bones ?? [])],
			},
		];
	});
}
