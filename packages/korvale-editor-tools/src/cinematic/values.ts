/*
 * Turns the number lists of a file into the engine's vectors, colors, quaternions and matrices.
 * The animation type picks an entry of the table, which gives the required length and the
 * conversion; a type without an entry stands for a single number.
 */
import { Animation, Color3, Color4, Matrix, Quaternion, Vector2, Vector3 } from "korvale";

interface Values {
	length: number;
	FromArray(array: number[]): unknown;
}

const values: Record<number, Values> = {
	[Animation.ANIMATIONTYPE_VECTOR2]: { length: 2, FromArray: (array) => Vector2.FromArray(array) },
	[Animation.ANIMATIONTYPE_VECTOR3]: { length: 3, FromArray: (array) => Vector3.FromArray(array) },
	[Animation.ANIMATIONTYPE_QUATERNION]: { length: 4, FromArray: (array) => Quaternion.FromArray(array) },
	[Animation.ANIMATIONTYPE_COLOR3]: { length: 3, FromArray: (array) => Color3.FromArray(array) },
	[Animation.ANIMATIONTYPE_COLOR4]: { length: 4, FromArray: (array) => Color4.FromArray(array) },
	[Animation.ANIMATIONTYPE_MATRIX]: { length: 16, FromArray: (array) => Matrix.FromArray(array) },
};

/** Converts a value from a file to this type. Null and undefined stay the same; invalid values throw. */
export function parseCinematicKeyValue(stored: unknown, type: number): unknown {
	if (stored === null || stored === undefined) {
		return stored;
	}
	const kind = values[type];
	// A single number is wrapped so that one check covers both cases: 4 becomes [4] and passes,
	// while [1, 2] fails as a Vector3 because of its length.
	const numbers = kind ? stored : [stored];
	if (!Array.isArray(numbers) || numbers.length !== (kind?.length ?? 1) || !numbers.every(Number.isFinite)) {
		throw new Error(`${JSON.stringify(stored)} doesn't fit the property`);
	}
	return kind ? kind.FromArray(numbers) : stored;
}
