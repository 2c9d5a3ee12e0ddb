/** What quaternions and vectors of four have in common. */
export abstract class FourNumbers {
	x = 0;
	y = 0;
	z = 0;
	/**
	 * These initialisers run before the body of a subclass constructor, which can therefore set
	 * another default, as `Quaternion` does with a w of 1.
	 */
	w = 0;

	/**
	 * `add`, `subtract` and `scale` change a clone in place, so their results have the subclass's
	 * type. A clone must share no state with its source, or they would alter their operand.
	 */
	abstract clone(): this;

	/**
	 * The callers below compute all four numbers before anything is assigned, so `other` may be
	 * the object itself.
	 */
	set(x: number, y: number, z: number, w: number): this {
		this.x = x;
		this.y = y;
		this.z = z;
		this.w = w;
		return this;
	}

	copyFrom(other: this): this {
		return this.set(other.x, other.y, other.z, other.w);
	}

	equals(other: this | null | undefined): boolean {
		return !!other && this.x === other.x && this.y === other.y && this.z === other.z && this.w === other.w;
	}

	equalsWithEpsilon(other: this | null | undefined, epsilon = 0.001): boolean {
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

	toString(): string {
		return `(${this.asArray().join(", ")})`;
	}

	add(other: this): this {
		return this.clone().addInPlace(other);
	}

	addInPlace(other: this): this {
		return this.set(this.x + other.x, this.y + other.y, this.z + other.z, this.w + other.w);
	}

	subtract(other: this): this {
		return this.clone().subtractInPlace(other);
	}

	subtractInPlace(other: this): this {
		return this.set(this.x - other.x, this.y - other.y, this.z - other.z, this.w - other.w);
	}

	scale(factor: number): this {
		return this.clone().scaleInPlace(factor);
	}

	scaleInPlace(factor: number): this {
		return this.set(this.x * factor, this.y * factor, this.z * factor, this.w * factor);
	}

	/**
	 * For a quaternion, the result still stands for the same rotation.
	 */
	negate(): this {
		return this.scale(-1);
	}

	dot(other: this): number {
		return this.x * other.x + this.y * other.y + this.z * other.z + this.w * other.w;
	}

	lengthSquared(): number {
		return this.dot(this);
	}

	length(): number {
		return Math.sqrt(this.lengthSquared());
	}

	normalize(): this {
		// Four zeros stay zeros, because the divisor falls back to 1.
		return this.scaleInPlace(1 / (this.length() || 1));
	}
}
