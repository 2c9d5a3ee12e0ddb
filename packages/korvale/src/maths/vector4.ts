/*
 * A vector of four numbers that adds construction, a component-wise product and interpolation to
 * what FourNumbers provides.
 */
import { FourNumbers } from "./fourNumbers.ts";

export class Vector4 extends FourNumbers {
	constructor(x = 0, y = 0, z = 0, w = 0) {
		super();
		this.set(x, y, z, w);
	}

	getClassName(): string {
		return "Vector4";
	}

	clone(): this {
		return new Vector4(this.x, this.y, this.z, this.w) as this; // nothing extends it
	}

	multiply(other: Vector4): Vector4 {
		return new Vector4(this.x * other.x, this.y * other.y, this.z * other.z, this.w * other.w);
	}

	static Zero(): Vector4 {
		return new Vector4(0, 0, 0, 0);
	}

	/**
	 * Elements beyond the array's end become 0 through the constructor's defaults.
	 */
	static FromArray(array: ArrayLike<number>, offset = 0): Vector4 {
		return new Vector4(array[offset], array[offset + 1], array[offset + 2], array[offset + 3]);
	}

	/**
	 * Weights the two by 1 - t and t: at 0.25, 0.75 of a plus 0.25 of b.
	 */
	static Lerp(a: Vector4, b: Vector4, t: number): Vector4 {
		return a.scale(1 - t).addInPlace(b.scale(t));
	}
}
