// How each type of animated values is interpolated. Files contain these numbers, so never change one.

import { Color3, Color4 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector2 } from "../maths/vector2.ts";
import { Vector3 } from "../maths/vector3.ts";

export const ValueType = { Float: 0, Vector3: 1, Quaternion: 2, Matrix: 3, Color3: 4, Vector2: 5, Color4: 7 } as const;

/** Whether matrices are interpolated by decomposition. Otherwise they change at each key. */
export const matrixInterpolation = { isOn: true };

interface ValueKind<T> {
	/** Writes to `result`, if it is given and the type consists of several numbers. */
	lerp(a: T, b: T, t: number, result?: T): T;
	/** Σ factor × value */
	combine(values: readonly T[], factors: readonly number[]): T;
	clone(value: T): T;
	toData(value: T): unknown;
	fromData(data: never): T;
}

interface Combinable<T> {
	scale(factor: number): T;
	addInPlace(other: T): T;
	clone(): T;
	asArray(): number[];
}

function vectorKind<T extends Combinable<T>>(type: {
	Lerp?(a: T, b: T, t: number, result?: T): T;
	FromArray(array: ArrayLike<number>): T;
}): ValueKind<T> {
	return {
		lerp: (a, b, t, result) => type.Lerp!(a, b, t, result),
		combine: (values, factors) => {
			const sum = values[0]!.scale(factors[0]!);
			for (let index = 1; index < values.length; index++) {
				sum.addInPlace(values[index]!.scale(factors[index]!));
			}
			return sum;
		},
		clone: (value) => value.clone(),
		toData: (value) => value.asArray(),
		fromData: (data) => type.FromArray(data),
	};
}

const float: ValueKind<number> = {
	lerp: (a, b, t) => a + (b - a) * t,
	combine: (values, factors) => values.reduce((sum, value, index) => sum + value * factors[index]!, 0),
	clone: (value) => value,
	toData: (value) => value,
	fromData: (data) => data,
};

const quaternionBase = vectorKind<Quaternion>(Quaternion);
const quaternion: ValueKind<Quaternion> = {
	...quaternionBase,
	lerp: Quaternion.Slerp,
	combine: (values, factors) => {
		// A quaternion and its negative are the same rotation, so only sum up those on the same side.
		const near = factors.map((factor, index) => (values[index]!.dot(values[0]!) < 0 ? -factor : factor));
		return quaternionBase.combine(values, near).normalize();
	},
};

const matrix: ValueKind<Matrix> = {
	lerp: (a, b, t, result) => (matrixInterpolation.isOn ? Matrix.Lerp(a, b, t, result) : a.clone()),
	combine: (values, factors) => {
		const sum = Matrix.FromArray(new Float64Array(16));
		for (const [index, value] of values.entries()) {
			for (let at = 0; at < 16; at++) {
				sum.m[at] = sum.m[at]! + value.m[at]! * factors[index]!;
			}
		}
		return sum;
	},
	clone: (value) => value.clone(),
	toData: (value) => value.asArray(),
	fromData: (data) => Matrix.FromArray(data),
};

const kinds: Record<number, unknown> = {
	[ValueType.Float]: float,
	[ValueType.Vector3]: vectorKind<Vector3>(Vector3),
	[ValueType.Quaternion]: quaternion,
	[ValueType.Matrix]: matrix,
	[ValueType.Color3]: vectorKind<Color3>(Color3),
	[ValueType.Vector2]: vectorKind<Vector2>(Vector2),
	[ValueType.Color4]: vectorKind<Color4>(Color4),
};

/** All values of an animation have the same type, so callers don't need to know it. */
export function kindOf(dataType: number): ValueKind<unknown> {
	return (kinds[dataType] ?? float) as ValueKind<unknown>;
}

/**
 * Hermite interpolation between two keys. Tangents of quaternions aren't rotations, so their components are simply added. For
 * matrices, that would distort the transform, so tangents only affect the timing.
 */
export function hermite(
	dataType: number,
	from: unknown,
	outTangent: unknown,
	to: unknown,
	inTangent: unknown,
	span: number,
	t: number,
): unknown {
	const [t2, t3] = [t * t, t * t * t];
	const eased = 3 * t2 - 2 * t3;
	const isMatrix = dataType === ValueType.Matrix;
	// A quaternion and its negative are the same rotation. Interpolating to the nearer one takes the shorter path.
	const side = dataType === ValueType.Quaternion && (from as Quaternion).dot(to as Quaternion) < 0 ? -1 : 1;
	const values = isMatrix ? [kindOf(dataType).lerp(from, to, eased)] : [from, to];
	const factors = isMatrix ? [1] : [1 - eased, eased * side];
	// A missing tangent is flat.
	if (outTangent !== null && outTangent !== undefined) {
		values.push(outTangent);
		factors.push((t3 - 2 * t2 + t) * span);
	}
	if (inTangent !== null && inTangent !== undefined) {
		values.push(inTangent);
		factors.push((t3 - t2) * span * side);
	}
	if (dataType === ValueType.Quaternion) {
		return quaternionBase.combine(values as Quaternion[], factors).normalize();
	}
	return kindOf(dataType).combine(values, factors);
}
