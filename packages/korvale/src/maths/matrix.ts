import { Quaternion } from "./quaternion.ts";
import { Vector3 } from "./vector3.ts";

interface Triple {
	x: number;
	y: number;
	z: number;
}

/** a × b. Each matrix begins at its own offset. The result may overwrite one of the factors. */
export function writeProduct(a: Float64Array, atA: number, b: Float64Array, atB: number, result: Float64Array | Float32Array, at: number) {
	// This is called for each bone in every frame. Reading the numbers of a factor only once takes a third of the time.
	const b0 = b[atB]!;
	const b1 = b[atB + 1]!;
	const b2 = b[atB + 2]!;
	const b3 = b[atB + 3]!;
	const b4 = b[atB + 4]!;
	const b5 = b[atB + 5]!;
	const b6 = b[atB + 6]!;
	const b7 = b[atB + 7]!;
	const b8 = b[atB + 8]!;
	const b9 = b[atB + 9]!;
	const b10 = b[atB + 10]!;
	const b11 = b[atB + 11]!;
	const b12 = b[atB + 12]!;
	const b13 = b[atB + 13]!;
	const b14 = b[atB + 14]!;
	const b15 = b[atB + 15]!;
	for (let row = 0; row < 16; row += 4) {
		const x = a[atA + row]!;
		const y = a[atA + row + 1]!;
		const z = a[atA + row + 2]!;
		const w = a[atA + row + 3]!;
		result[at + row] = x * b0 + y * b4 + z * b8 + w * b12;
		result[at + row + 1] = x * b1 + y * b5 + z * b9 + w * b13;
		result[at + row + 2] = x * b2 + y * b6 + z * b10 + w * b14;
		result[at + row + 3] = x * b3 + y * b7 + z * b11 + w * b15;
	}
}

/** The matrix that scales, rotates and translates. */
export function composeInto(scaling: Triple, rotation: Quaternion, position: Triple, m: Float64Array, at: number) {
	const { x, y, z, w } = rotation;
	const { x: scaleX, y: scaleY, z: scaleZ } = scaling;
	m[at] = (1 - 2 * (y * y + z * z)) * scaleX;
	m[at + 1] = 2 * (x * y + w * z) * scaleX;
	m[at + 2] = 2 * (x * z - w * y) * scaleX;
	m[at + 3] = 0;
	m[at + 4] = 2 * (x * y - w * z) * scaleY;
	m[at + 5] = (1 - 2 * (x * x + z * z)) * scaleY;
	m[at + 6] = 2 * (y * z + w * x) * scaleY;
	m[at + 7] = 0;
	m[at + 8] = 2 * (x * z + w * y) * scaleZ;
	m[at + 9] = 2 * (y * z - w * x) * scaleZ;
	m[at + 10] = (1 - 2 * (x * x + y * y)) * scaleZ;
	m[at + 11] = 0;
	m[at + 12] = position.x;
	m[at + 13] = position.y;
	m[at + 14] = position.z;
	m[at + 15] = 1;
}

/**
 * A matrix for row vectors: the translation is in the last row (`m[12]` to `m[14]`), and `a.multiply(b)` applies a first. A new
 * matrix is the identity.
 */
export class Matrix {
	/** The 16 numbers, row by row. */
	readonly m: Float64Array;

	/** With `m`, many matrices can be stored in one block of memory. */
	constructor(m = new Float64Array(16)) {
		this.m = m;
		m[0] = m[5] = m[10] = m[15] = 1;
	}

	getClassName(): string {
		return "Matrix";
	}

	clone(): Matrix {
		return new Matrix().copyFrom(this);
	}

	copyFrom(other: Matrix): this {
		this.m.set(other.m);
		return this;
	}

	equals(other: Matrix | null | undefined): boolean {
		if (!other) {
			return false;
		}
		const a = this.m;
		const b = other.m;
		for (let index = 0; index < 16; index++) {
			if (a[index] !== b[index]) {
				return false;
			}
		}
		return true;
	}

	equalsWithEpsilon(other: Matrix | null | undefined, epsilon = 0.001): boolean {
		return !!other && this.m.every((value, index) => Math.abs(value - other.m[index]!) <= epsilon);
	}

	asArray(): number[] {
		return Array.from(this.m);
	}

	get(row: number, column: number): number {
		return this.m[row * 4 + column]!;
	}

	set(row: number, column: number, value: number): this {
		this.m[row * 4 + column] = value;
		return this;
	}

	/** Applies this matrix first, then `other`. */
	multiply(other: Matrix): Matrix {
		return this.multiplyToRef(other, new Matrix());
	}

	/** `result` may be one of the two factors. */
	multiplyToRef(other: Matrix, result: Matrix): Matrix {
		writeProduct(this.m, 0, other.m, 0, result.m, 0);
		return result;
	}

	transpose(): Matrix {
		const result = new Matrix();
		for (let row = 0; row < 4; row++) {
			for (let column = 0; column < 4; column++) {
				result.m[column * 4 + row] = this.m[row * 4 + column]!;
			}
		}
		return result;
	}

	determinant(): number {
		const [a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p] = this.m as unknown as number[]; // 16 numbers, always
		const kplo = k! * p! - l! * o!;
		const jpln = j! * p! - l! * n!;
		const jokn = j! * o! - k! * n!;
		const iplm = i! * p! - l! * m!;
		const iokm = i! * o! - k! * m!;
		const injm = i! * n! - j! * m!;
		return (
			a! * (f! * kplo - g! * jpln + h! * jokn) -
			b! * (e! * kplo - g! * iplm + h! * iokm) +
			c! * (e! * jpln - f! * iplm + h! * injm) -
			d! * (e! * jokn - f! * iokm + g! * injm)
		);
	}

	/** How many times as large things become, as a mean of all directions. */
	meanScale(): number {
		return Math.cbrt(Math.abs(this.determinant()));
	}

	inverse(): Matrix {
		return this.invertToRef(new Matrix());
	}

	/** A matrix that can't be inverted (a scaling of 0) is returned unchanged. */
	invertToRef(result: Matrix): Matrix {
		const a = this.m;
		const a00 = a[0]!,
			a01 = a[1]!,
			a02 = a[2]!,
			a03 = a[3]!;
		const a10 = a[4]!,
			a11 = a[5]!,
			a12 = a[6]!,
			a13 = a[7]!;
		const a20 = a[8]!,
			a21 = a[9]!,
			a22 = a[10]!,
			a23 = a[11]!;
		const a30 = a[12]!,
			a31 = a[13]!,
			a32 = a[14]!,
			a33 = a[15]!;
		const b00 = a00 * a11 - a01 * a10,
			b01 = a00 * a12 - a02 * a10,
			b02 = a00 * a13 - a03 * a10;
		const b03 = a01 * a12 - a02 * a11,
			b04 = a01 * a13 - a03 * a11,
			b05 = a02 * a13 - a03 * a12;
		const b06 = a20 * a31 - a21 * a30,
			b07 = a20 * a32 - a22 * a30,
			b08 = a20 * a33 - a23 * a30;
		const b09 = a21 * a32 - a22 * a31,
			b10 = a21 * a33 - a23 * a31,
			b11 = a22 * a33 - a23 * a32;
		const determinant = b00 * b11 - b01 * b10 + b02 * b09 + b03 * b08 - b04 * b07 + b05 * b06;
		if (determinant === 0) {
			return result.copyFrom(this);
		}
		const f = 1 / determinant;
		const r = result.m;
		r[0] = (a11 * b11 - a12 * b10 + a13 * b09) * f;
		r[1] = (a02 * b10 - a01 * b11 - a03 * b09) * f;
		r[2] = (a31 * b05 - a32 * b04 + a33 * b03) * f;
		r[3] = (a22 * b04 - a21 * b05 - a23 * b03) * f;
		r[4] = (a12 * b08 - a10 * b11 - a13 * b07) * f;
		r[5] = (a00 * b11 - a02 * b08 + a03 * b07) * f;
		r[6] = (a32 * b02 - a30 * b05 - a33 * b01) * f;
		r[7] = (a20 * b05 - a22 * b02 + a23 * b01) * f;
		r[8] = (a10 * b10 - a11 * b08 + a13 * b06) * f;
		r[9] = (a01 * b08 - a00 * b10 - a03 * b06) * f;
		r[10] = (a30 * b04 - a31 * b02 + a33 * b00) * f;
		r[11] = (a21 * b02 - a20 * b04 - a23 * b00) * f;
		r[12] = (a11 * b07 - a10 * b09 - a12 * b06) * f;
		r[13] = (a00 * b09 - a01 * b07 + a02 * b06) * f;
		r[14] = (a31 * b01 - a30 * b03 - a32 * b00) * f;
		r[15] = (a20 * b03 - a21 * b01 + a22 * b00) * f;
		return result;
	}

	/**
	 * For a mirrored matrix, z of the scaling is negative. Returns false, without a rotation, when it can't be determined because
	 * more than one axis is scaled to 0.
	 */
	decompose(scaling?: Vector3, rotation?: Quaternion, position?: Vector3): boolean {
		const m = this.m;
		const x = Math.hypot(m[0]!, m[1]!, m[2]!);
		const y = Math.hypot(m[4]!, m[5]!, m[6]!);
		const isMirrored =
			m[0]! * (m[5]! * m[10]! - m[6]! * m[9]!) - m[1]! * (m[4]! * m[10]! - m[6]! * m[8]!) + m[2]! * (m[4]! * m[9]! - m[5]! * m[8]!) < 0;
		const z = Math.hypot(m[8]!, m[9]!, m[10]!) * (isMirrored ? -1 : 1);
		scaling?.set(x, y, z);
		position?.set(m[12]!, m[13]!, m[14]!);
		const flatAxes = [x, y, z].filter((length) => length === 0).length;
		if (flatAxes > 1) {
			rotation?.set(0, 0, 0, 1);
			return false;
		}
		if (rotation) {
			readRotation(flatAxes === 0 ? m : standUp(m, [x, y, z].indexOf(0)), 1 / (x || 1), 1 / (y || 1), 1 / (z || 1), rotation);
			// If a parent is scaled unevenly, a rotated child is skewed. The result is then only close to a rotation.
			if (Math.abs(rotation.lengthSquared() - 1) > 1e-9) {
				rotation.normalize();
			}
		}
		return true;
	}

	getTranslation(): Vector3 {
		return new Vector3(this.m[12], this.m[13], this.m[14]);
	}

	setTranslation(position: Triple): this {
		this.m[12] = position.x;
		this.m[13] = position.y;
		this.m[14] = position.z;
		return this;
	}

	static Identity(): Matrix {
		return new Matrix();
	}

	static FromArray(array: ArrayLike<number>, offset = 0): Matrix {
		const result = new Matrix();
		for (let index = 0; index < 16; index++) {
			result.m[index] = array[offset + index]!;
		}
		return result;
	}

	static Scaling(x: number, y: number, z: number): Matrix {
		const result = new Matrix();
		result.m[0] = x;
		result.m[5] = y;
		result.m[10] = z;
		return result;
	}

	static Translation(x: number, y: number, z: number): Matrix {
		return new Matrix().setTranslation({ x, y, z });
	}

	static Compose(scaling: Triple, rotation: Quaternion, position: Triple, result = new Matrix()): Matrix {
		composeInto(scaling, rotation, position, result.m, 0);
		return result;
	}

	static FromQuaternion(rotation: Quaternion): Matrix {
		return rotation.toRotationMatrix();
	}

	/** Interpolates between two transforms, separately for scaling, rotation and position. */
	static Lerp(a: Matrix, b: Matrix, t: number, result = new Matrix()): Matrix {
		const [scalingA, scalingB] = [new Vector3(), new Vector3()];
		const [rotationA, rotationB] = [new Quaternion(), new Quaternion()];
		const [positionA, positionB] = [new Vector3(), new Vector3()];
		a.decompose(scalingA, rotationA, positionA);
		b.decompose(scalingB, rotationB, positionB);
		return Matrix.Compose(
			Vector3.Lerp(scalingA, scalingB, t),
			Quaternion.Slerp(rotationA, rotationB, t),
			Vector3.Lerp(positionA, positionB, t),
			result,
		);
	}

	/** The view matrix of a camera that looks at `target`: converts from world space to camera space, in which +z is forward. */
	static LookAt(eye: Vector3, target: Vector3, up: Vector3): Matrix {
		const forward = target.subtract(eye).normalize();
		if (forward.lengthSquared() === 0) {
			forward.set(0, 0, 1);
		}
		const right = up.cross(forward);
		if (right.lengthSquared() < 1e-12) {
			// Looking along `up`: any horizontal direction can be used as right.
			right.copyFrom(Math.abs(forward.x) > 0.9 ? new Vector3(0, 0, -1) : new Vector3(1, 0, 0));
			right.subtractInPlace(forward.scale(right.dot(forward)));
		}
		right.normalize();
		const head = forward.cross(right);
		return Matrix.FromArray([
			right.x,
			head.x,
			forward.x,
			0,
			right.y,
			head.y,
			forward.y,
			0,
			right.z,
			head.z,
			forward.z,
			0,
			-right.dot(eye),
			-head.dot(eye),
			-forward.dot(eye),
			1,
		]);
	}

	/** Depth from 0 (near) to 1 (far); `fov` is vertical. */
	static Perspective(fov: number, aspect: number, near: number, far: number): Matrix {
		const height = 1 / Math.tan(fov / 2);
		return Matrix.FromArray([
			height / aspect,
			0,
			0,
			0,
			0,
			height,
			0,
			0,
			0,
			0,
			far / (far - near),
			1,
			0,
			0,
			(-near * far) / (far - near),
			0,
		]);
	}

	static Orthographic(left: number, right: number, bottom: number, top: number, near: number, far: number): Matrix {
		return Matrix.FromArray([
			2 / (right - left),
			0,
			0,
			0,
			0,
			2 / (top - bottom),
			0,
			0,
			0,
			0,
			1 / (far - near),
			0,
			(left + right) / (left - right),
			(top + bottom) / (bottom - top),
			near / (near - far),
			1,
		]);
	}
}

/** The same matrix, with a unit vector perpendicular to the other two in place of the axis of length 0. */
function standUp(m: Float64Array, flat: number): Float64Array {
	const [next, last] = [(flat + 1) % 3, (flat + 2) % 3].map((axis) => new Vector3(m[axis * 4], m[axis * 4 + 1], m[axis * 4 + 2]));
	const result = m.slice();
	result.set(next!.cross(last!).normalize().asArray(), flat * 4);
	return result;
}

/** The quaternion of the upper three rows, each multiplied by its factor. */
function readRotation(m: Float64Array, factorX: number, factorY: number, factorZ: number, result: Quaternion): Quaternion {
	const xx = m[0]! * factorX,
		xy = m[1]! * factorX,
		xz = m[2]! * factorX;
	const yx = m[4]! * factorY,
		yy = m[5]! * factorY,
		yz = m[6]! * factorY;
	const zx = m[8]! * factorZ,
		zy = m[9]! * factorZ,
		zz = m[10]! * factorZ;
	const trace = xx + yy + zz;
	// Divides by the largest component, to avoid rounding errors.
	if (trace > 0) {
		const s = Math.sqrt(trace + 1) * 2;
		return result.set((yz - zy) / s, (zx - xz) / s, (xy - yx) / s, s / 4);
	}
	if (xx > yy && xx > zz) {
		const s = Math.sqrt(1 + xx - yy - zz) * 2;
		return result.set(s / 4, (xy + yx) / s, (xz + zx) / s, (yz - zy) / s);
	}
	if (yy > zz) {
		const s = Math.sqrt(1 + yy - xx - zz) * 2;
		return result.set((xy + yx) / s, s / 4, (yz + zy) / s, (zx - xz) / s);
	}
	const s = Math.sqrt(1 + zz - xx - yy) * 2;
	return result.set((xz + zx) / s, (yz + zy) / s, s / 4, (xy - yx) / s);
}
