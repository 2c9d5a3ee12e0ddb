import { FourNumbers } from "./fourNumbers.ts";
import { Matrix } from "./matrix.ts";
import { Vector3 } from "./vector3.ts";

export class Quaternion extends FourNumbers {
	constructor(x = 0, y = 0, z = 0, w = 1) {
		super();
		this.set(x, y, z, w);
	}

	getClassName(): string {
		return "Quaternion";
	}

	clone(): this {
		return new Quaternion(this.x, this.y, this.z, this.w) as this; // nothing extends it
	}

	/** Combines two rotations: `other` is applied first, then this one. */
	multiply(other: Quaternion): Quaternion {
		return new Quaternion(
			this.w * other.x + this.x * other.w + this.y * other.z - this.z * other.y,
			this.w * other.y - this.x * other.z + this.y * other.w + this.z * other.x,
			this.w * other.z + this.x * other.y - this.y * other.x + this.z * other.w,
			this.w * other.w - this.x * other.x - this.y * other.y - this.z * other.z,
		);
	}

	inverse(): Quaternion {
		const factor = 1 / (this.lengthSquared() || 1);
		return new Quaternion(-this.x * factor, -this.y * factor, -this.z * factor, this.w * factor);
	}

	toEulerAngles(): Vector3 {
		return this.toEulerAnglesToRef(new Vector3());
	}

	toEulerAnglesToRef(result: Vector3): Vector3 {
		// Those of files are never exactly of length 1, which would spoil the angles of what looks straight up or down.
		const { m } = this.clone().normalize().toRotationMatrix();
		const [rightX, rightY, rightZ, upY] = [m[0]!, m[1]!, m[2]!, m[5]!];
		const [forwardX, forwardY, forwardZ] = [m[8]!, m[9]!, m[10]!];
		const flat = Math.hypot(forwardX, forwardZ);
		const pitch = Math.atan2(-forwardY, flat);
		// If the pitch is straight up or down, yaw and roll have the same axis, so yaw contains both.
		return flat < 1e-7
			? result.set(pitch, Math.atan2(-rightZ, rightX), 0)
			: result.set(pitch, Math.atan2(forwardX, forwardZ), Math.atan2(rightY, upY));
	}

	toRotationMatrix(result = new Matrix()): Matrix {
		return Matrix.Compose(unitScaling, this, noOffset, result);
	}

	static Identity(): Quaternion {
		return new Quaternion(0, 0, 0, 1);
	}

	static Zero(): Quaternion {
		return new Quaternion(0, 0, 0, 0);
	}

	static FromArray(array: ArrayLike<number>, offset = 0): Quaternion {
		return new Quaternion(array[offset], array[offset + 1], array[offset + 2], array[offset + 3]);
	}

	/** Rotates about y, then about the rotated x, then about the rotated z. */
	static FromEulerAngles(x: number, y: number, z: number, result = new Quaternion()): Quaternion {
		const sinX = Math.sin(x / 2);
		const cosX = Math.cos(x / 2);
		const sinY = Math.sin(y / 2);
		const cosY = Math.cos(y / 2);
		const sinZ = Math.sin(z / 2);
		const cosZ = Math.cos(z / 2);
		return result.set(
			cosY * sinX * cosZ + sinY * cosX * sinZ,
			sinY * cosX * cosZ - cosY * sinX * sinZ,
			cosY * cosX * sinZ - sinY * sinX * cosZ,
			cosY * cosX * cosZ + sinY * sinX * sinZ,
		);
	}

	static RotationAxis(axis: Vector3, angle: number): Quaternion {
		const factor = Math.sin(angle / 2) / (axis.length() || 1);
		return new Quaternion(axis.x * factor, axis.y * factor, axis.z * factor, Math.cos(angle / 2));
	}

	/** The rotation of a matrix, ignoring its scaling. */
	static FromRotationMatrix(matrix: Matrix): Quaternion {
		const rotation = new Quaternion();
		matrix.decompose(undefined, rotation);
		return rotation;
	}

	/** The shortest path from one orientation to another, at even speed. */
	static Slerp(a: Quaternion, b: Quaternion, t: number, result = new Quaternion()): Quaternion {
		const dot = a.dot(b);
		const angle = Math.acos(Math.min(1, Math.abs(dot)));
		const sine = Math.sin(angle);
		const isNear = angle < 1e-4;
		const ofA = isNear ? 1 - t : Math.sin((1 - t) * angle) / sine;
		const ofB = (isNear ? t : Math.sin(t * angle) / sine) * (dot < 0 ? -1 : 1);
		return result.set(a.x * ofA + b.x * ofB, a.y * ofA + b.y * ofB, a.z * ofA + b.z * ofB, a.w * ofA + b.w * ofB);
	}
}

const unitScaling = { x: 1, y: 1, z: 1 };
const noOffset = { x: 0, y: 0, z: 0 };
