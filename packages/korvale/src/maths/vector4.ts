export class Vector4 {
	x = 0;
	y = 0;
	z = 0;
	w = 0;

	constructor(x = 0, y = 0, z = 0, w = 0) {
		this.x = x;
		this.y = y;
		this.z = z;
		this.w = w;
	}

	getClassName(): string {
		return "Vector4";
	}

	set(x: number, y: number, z: number, w: number): this {
		this.x = x;
		this.y = y;
		this.z = z;
		this.w = w;
		return this;
	}

	clone(): Vector4 {
		return new Vector4(this.x, this.y, this.z, this.w);
	}

	copyFrom(other: Vector4): this {
		return this.set(other.x, other.y, other.z, other.w);
	}

	equals(other: Vector4 | null | undefined): boolean {
		return !!other && this.x === other.x && this.y === other.y && this.z === other.z && this.w === other.w;
	}

	equalsWithEpsilon(other: Vector4 | null | undefined, epsilon = 0.001): boolean {
		return (
			!!other &&
			Math.abs(this.x - other.x) <= epsilon &&
			Math.abs(this.y - other.y) <= epsilon &&
			Math.abs(this.z - other.z) <= epsilon &&
			Math.abs(this.w - other.w) <= epsilon
		);
	}

	asArray(): number[] {
		return [this.x, this.y, this.z, this.w];
	}

	add(other: Vector4): Vector4 {
		return this.clone().addInPlace(other);
	}

	addInPlace(other: Vector4): this {
		return this.set(this.x + other.x, this.y + other.y, this.z + other.z, this.w + other.w);
	}

	subtract(other: Vector4): Vector4 {
		return this.clone().subtractInPlace(other);
	}

	subtractInPlace(other: Vector4): this {
		return this.set(this.x - other.x, this.y - other.y, this.z - other.z, this.w - other.w);
	}

	multiply(other: Vector4): Vector4 {
		return new Vector4(this.x * other.x, this.y * other.y, this.z * other.z, this.w * other.w);
	}

	scale(factor: number): Vector4 {
		return this.clone().scaleInPlace(factor);
	}

	scaleInPlace(factor: number): this {
		return this.set(this.x * factor, this.y * factor, this.z * factor, this.w * factor);
	}

	negate(): Vector4 {
		return this.scale(-1);
	}

	dot(other: Vector4): number {
		return this.x * other.x + this.y * other.y + this.z * other.z + this.w * other.w;
	}

	lengthSquared(): number {
		return this.dot(this);
	}

	length(): number {
		return Math.sqrt(this.lengthSquared());
	}

	normalize(): this {
		return this.scaleInPlace(1 / (this.length() || 1));
	}

	static Zero(): Vector4 {
		return new Vector4(0, 0, 0, 0);
	}

	static FromArray(array: ArrayLike<number>, offset = 0): Vector4 {
		return new Vector4(array[offset], array[offset + 1], array[offset + 2], array[offset + 3]);
	}

	static Lerp(a: Vector4, b: Vector4, t: number): Vector4 {
		return a.scale(1 - t).addInPlace(b.scale(t));
	}
}
