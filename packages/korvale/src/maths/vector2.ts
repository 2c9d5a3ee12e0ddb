/**
 * Two-component vector arithmetic on plain mutable x and y fields. Methods such as add and scale
 * build a new vector, while set, copyFrom, normalize and the InPlace variants write to this vector
 * and return it, so calls can be chained. Take a clone before an in-place call if the old values
 * are still needed.
 */
export class Vector2 {
	x = 0;
	y = 0;

	constructor(x = 0, y = 0) {
		this.x = x;
		this.y = y;
	}

	getClassName(): string {
		return "Vector2";
	}

	set(x: number, y: number): this {
		this.x = x;
		this.y = y;
		return this;
	}

	clone(): Vector2 {
		return new Vector2(this.x, this.y);
	}

	copyFrom(other: Vector2): this {
		return this.set(other.x, other.y);
	}

	equals(other: Vector2 | null | undefined): boolean {
		return !!other && this.x === other.x && this.y === other.y;
	}

	equalsWithEpsilon(other: Vector2 | null | undefined, epsilon = 0.001): boolean {
		return !!other && Math.abs(this.x - other.x) <= epsilon && Math.abs(this.y - other.y) <= epsilon;
	}

	asArray(): number[] {
		return [this.x, this.y];
	}

	toString(): string {
		return `(${this.asArray().join(", ")})`;
	}

	add(other: Vector2): Vector2 {
		return new Vector2(this.x + other.x, this.y + other.y);
	}

	addInPlace(other: Vector2): this {
		return this.set(this.x + other.x, this.y + other.y);
	}

	subtract(other: Vector2): Vector2 {
		return new Vector2(this.x - other.x, this.y - other.y);
	}

	subtractInPlace(other: Vector2): this {
		return this.set(this.x - other.x, this.y - other.y);
	}

	multiply(other: Vector2): Vector2 {
		return new Vector2(this.x * other.x, this.y * other.y);
	}

	scale(factor: number): Vector2 {
		return new Vector2(this.x * factor, this.y * factor);
	}

	scaleInPlace(factor: number): this {
		return this.set(this.x * factor, this.y * factor);
	}

	negate(): Vector2 {
		return new Vector2(-this.x, -this.y);
	}

	dot(other: Vector2): number {
		return this.x * other.x + this.y * other.y;
	}

	lengthSquared(): number {
		return this.dot(this);
	}

	length(): number {
		return Math.sqrt(this.lengthSquared());
	}

	/**
	 * For (3, 4) the length is 5, giving (0.6, 0.8). A length of 0 is replaced by 1, so the zero
	 * vector stays zero instead of becoming NaN.
	 */
	normalize(): this {
		return this.scaleInPlace(1 / (this.length() || 1));
	}

	static Zero(): Vector2 {
		return new Vector2(0, 0);
	}

	static One(): Vector2 {
		return new Vector2(1, 1);
	}

	/**
	 * An index past the end yields undefined, which the constructor's default turns into 0.
	 */
	static FromArray(array: ArrayLike<number>, offset = 0): Vector2 {
		return new Vector2(array[offset], array[offset + 1]);
	}

	/**
	 * t is not clamped: from 2 to 6, 0.25 gives 3 and 1.5 gives 8.
	 */
	static Lerp(a: Vector2, b: Vector2, t: number, result = new Vector2()): Vector2 {
		return result.set(a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t);
	}

	static Distance(a: Vector2, b: Vector2): number {
		return Math.hypot(a.x - b.x, a.y - b.y);
	}
}
