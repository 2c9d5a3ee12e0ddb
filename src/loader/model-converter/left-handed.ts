import { Matrix, Quaternion, Vector3 } from "korvale/maths";

// From the converter's right-handed world to the engine's: mirrored along z.

/** Missing and damaged numbers count as zero. */
export const number = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0);

/** Row by row, as the file has it; the engine's matrices have the translation in their last row. */
export function assimpMatrixToKorvale(values: number[] | undefined): Matrix {
	if (values?.length !== 16 || !values.every(Number.isFinite)) {
		return new Matrix();
	}
	const matrix = Matrix.FromArray(values).transpose();
	for (const at of [2, 6, 8, 9, 11, 14]) {
		matrix.m[at]! *= -1;
	}
	return matrix;
}

export const convertPositionKey = ([x, y, z]: number[]): Vector3 => new Vector3(number(x), number(y), -number(z));

export const convertScalingKey = ([x, y, z]: number[]): Vector3 => new Vector3(number(x), number(y), number(z));

/** Four numbers are a quaternion, its w first; three are angles. */
export function convertRotationKey(values: number[]): Quaternion {
	const [w, x, y, z] = values.map(number) as [number, number, number, number];
	return values.length < 4 ? Quaternion.FromEulerAngles(w, x, y) : new Quaternion(-x, -y, z, w);
}
