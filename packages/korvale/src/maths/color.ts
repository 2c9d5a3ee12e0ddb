// The engine only accesses colours by `r`, `g`, `b`, because editors replace these by accessors on some objects.

function toHex(channel: number): string {
	// Clamping comes first because 1.2 would otherwise give 306, which is "132" and one digit too
	// long, and a negative channel would bring a minus sign. 0.5 becomes 127.5, rounds to 128 and
	// is written as "80".
	return Math.round(Math.min(1, Math.max(0, channel)) * 255)
		.toString(16)
		.padStart(2, "0");
}

/** "#rgb", "#rrggbb" or "#rrggbbaa" → numbers from 0 to 1. */
function readHex(hex: string): number[] {
	let digits = hex.replace(/^#/, "");
	// Short forms have each digit doubled: "f80" becomes "ff8800", and four digits become eight,
	// so "f808" also carries alpha.
	if (digits.length < 6) {
		digits = digits.replace(/./g, "$&$&");
	}
	// Testing after the doubling also rejects wrong lengths: 1, 2 or 5 digits have become 2, 4 or
	// 10 by now. "red" has become "rreedd" and fails because r is no hexadecimal digit.
	if (!/^([0-9a-f]{6}|[0-9a-f]{8})$/i.test(digits)) {
		throw new Error(`"${hex}" is not a colour; write it as "#rrggbb".`);
	}
	// The check above guarantees three or four whole pairs, so `match` can't return null. "80"
	// gives 128 / 255, which `toHex` turns back into exactly "80".
	return digits.match(/../g)!.map((pair) => Number.parseInt(pair, 16) / 255);
}

/**
 * The sRGB curve: a straight line near black and a power above it, so 0.5 becomes about 0.214.
 * Negative channels take the straight branch, which avoids the NaN that a fractional power of a
 * negative number gives.
 */
function toLinear(channel: number): number {
	return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
}

/**
 * Inverse of `toLinear`. The limits correspond, since 0.04045 / 12.92 is about 0.0031308, so a
 * channel takes the matching branch in both directions.
 */
function toGamma(channel: number): number {
	return channel <= 0.0031308 ? channel * 12.92 : 1.055 * channel ** (1 / 2.4) - 0.055;
}

export class Color3 {
	r = 0;
	g = 0;
	b = 0;

	constructor(r = 0, g = 0, b = 0) {
		this.r = r;
		this.g = g;
		this.b = b;
	}

	getClassName(): string {
		return "Color3";
	}

	/**
	 * The in-place methods write through here. Their arguments are computed before the first
	 * channel is assigned, so a colour can be its own operand: `c.addInPlace(c)` doubles it.
	 */
	set(r: number, g: number, b: number): this {
		this.r = r;
		this.g = g;
		this.b = b;
		return this;
	}

	clone(): Color3 {
		return new Color3(this.r, this.g, this.b);
	}

	copyFrom(other: { r: number; g: number; b: number }): this {
		return this.set(other.r, other.g, other.b);
	}

	equals(other: Color3 | null | undefined): boolean {
		return !!other && this.r === other.r && this.g === other.g && this.b === other.b;
	}

	/**
	 * The tolerance applies to each channel separately and includes the limit itself; it isn't a
	 * distance between the colours.
	 */
	equalsWithEpsilon(other: Color3 | null | undefined, epsilon = 0.001): boolean {
		return (
			!!other && Math.abs(this.r - other.r) <= epsilon && Math.abs(this.g - other.g) <= epsilon && Math.abs(this.b - other.b) <= epsilon
		);
	}

	asArray(): number[] {
		return [this.r, this.g, this.b];
	}

	toString(): string {
		return `(${this.asArray().join(", ")})`;
	}

	add(other: Color3): Color3 {
		return new Color3(this.r + other.r, this.g + other.g, this.b + other.b);
	}

	addInPlace(other: Color3): this {
		return this.set(this.r + other.r, this.g + other.g, this.b + other.b);
	}

	subtract(other: Color3): Color3 {
		return new Color3(this.r - other.r, this.g - other.g, this.b - other.b);
	}

	subtractInPlace(other: Color3): this {
		return this.set(this.r - other.r, this.g - other.g, this.b - other.b);
	}

	multiply(other: Color3): Color3 {
		return new Color3(this.r * other.r, this.g * other.g, this.b * other.b);
	}

	/**
	 * Arithmetic doesn't clamp, so channels may leave the range from 0 to 1; only the conversion
	 * to text limits them.
	 */
	scale(factor: number): Color3 {
		return new Color3(this.r * factor, this.g * factor, this.b * factor);
	}

	scaleInPlace(factor: number): this {
		return this.set(this.r * factor, this.g * factor, this.b * factor);
	}

	negate(): Color3 {
		return this.scale(-1);
	}

	lengthSquared(): number {
		return this.r ** 2 + this.g ** 2 + this.b ** 2;
	}

	length(): number {
		return Math.sqrt(this.lengthSquared());
	}

	normalize(): this {
		// Black has length 0; dividing by 1 instead leaves it black rather than filling it with
		// NaN.
		return this.scaleInPlace(1 / (this.length() || 1));
	}

	/** "#rrggbb"; channels outside 0 to 1 are clamped. */
	toHexString(): string {
		return `#${toHex(this.r)}${toHex(this.g)}${toHex(this.b)}`;
	}

	toLinearSpace(): Color3 {
		return new Color3(toLinear(this.r), toLinear(this.g), toLinear(this.b));
	}

	toGammaSpace(): Color3 {
		return new Color3(toGamma(this.r), toGamma(this.g), toGamma(this.b));
	}

	static Black(): Color3 {
		return new Color3(0, 0, 0);
	}

	static White(): Color3 {
		return new Color3(1, 1, 1);
	}

	/**
	 * Entries beyond the end of the array are undefined, so the constructor's default of 0
	 * replaces them.
	 */
	static FromArray(array: ArrayLike<number>, offset = 0): Color3 {
		return new Color3(array[offset], array[offset + 1], array[offset + 2]);
	}

	static FromHexString(hex: string): Color3 {
		// With eight digits, `readHex` returns four numbers and the alpha is ignored.
		return Color3.FromArray(readHex(hex));
	}

	/**
	 * `t` isn't clamped, so values outside 0 to 1 extrapolate. From 0.2 to 0.6 with t = 0.25 gives
	 * 0.3. `result` may be `a` or `b`, because `set` receives finished numbers.
	 */
	static Lerp(a: Color3, b: Color3, t: number, result = new Color3()): Color3 {
		return result.set(a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t);
	}
}

export class Color4 {
	r = 0;
	g = 0;
	b = 0;
	/**
	 * Opaque unless told otherwise, so `new Color4()` differs from `Color4.Black()`, whose alpha
	 * is 0.
	 */
	a = 1;

	constructor(r = 0, g = 0, b = 0, a = 1) {
		this.r = r;
		this.g = g;
		this.b = b;
		this.a = a;
	}

	getClassName(): string {
		return "Color4";
	}

	set(r: number, g: number, b: number, a: number): this {
		this.r = r;
		this.g = g;
		this.b = b;
		this.a = a;
		return this;
	}

	clone(): Color4 {
		return new Color4(this.r, this.g, this.b, this.a);
	}

	copyFrom(other: Color4): this {
		return this.set(other.r, other.g, other.b, other.a);
	}

	equals(other: Color4 | null | undefined): boolean {
		return !!other && this.r === other.r && this.g === other.g && this.b === other.b && this.a === other.a;
	}

	equalsWithEpsilon(other: Color4 | null | undefined, epsilon = 0.001): boolean {
		return (
			!!other &&
			Math.abs(this.r - other.r) <= epsilon &&
			Math.abs(this.g - other.g) <= epsilon &&
			Math.abs(this.b - other.b) <= epsilon &&
			Math.abs(this.a - other.a) <= epsilon
		);
	}

	asArray(): number[] {
		return [this.r, this.g, this.b, this.a];
	}

	toString(): string {
		return `(${this.asArray().join(", ")})`;
	}

	add(other: Color4): Color4 {
		// Working on a clone leaves both operands untouched. Alpha is added like the other
		// channels, so two opaque colours give an alpha of 2.
		return this.clone().addInPlace(other);
	}

	addInPlace(other: Color4): this {
		return this.set(this.r + other.r, this.g + other.g, this.b + other.b, this.a + other.a);
	}

	subtract(other: Color4): Color4 {
		return this.clone().subtractInPlace(other);
	}

	subtractInPlace(other: Color4): this {
		return this.set(this.r - other.r, this.g - other.g, this.b - other.b, this.a - other.a);
	}

	multiply(other: Color4): Color4 {
		return new Color4(this.r * other.r, this.g * other.g, this.b * other.b, this.a * other.a);
	}

	scale(factor: number): Color4 {
		return this.clone().scaleInPlace(factor);
	}

	scaleInPlace(factor: number): this {
		// Alpha is scaled too: a factor of 0.5 also halves the opacity.
		return this.set(this.r * factor, this.g * factor, this.b * factor, this.a * factor);
	}

	negate(): Color4 {
		return this.scale(-1);
	}

	lengthSquared(): number {
		// Alpha counts towards the length, so opaque black has length 1 and `normalize` leaves it
		// unchanged.
		return this.r ** 2 + this.g ** 2 + this.b ** 2 + this.a ** 2;
	}

	length(): number {
		return Math.sqrt(this.lengthSquared());
	}

	normalize(): this {
		return this.scaleInPlace(1 / (this.length() || 1));
	}

	/** "#rrggbbaa" */
	toHexString(): string {
		return `#${toHex(this.r)}${toHex(this.g)}${toHex(this.b)}${toHex(this.a)}`;
	}

	/** Transparent black. */
	static Black(): Color4 {
		return new Color4(0, 0, 0, 0);
	}

	static FromArray(array: ArrayLike<number>, offset = 0): Color4 {
		return new Color4(array[offset], array[offset + 1], array[offset + 2], array[offset + 3]);
	}

	static FromHexString(hex: string): Color4 {
		// Six digits yield only three numbers; the missing fourth takes the constructor's default,
		// so "#ff8000" is opaque.
		return Color4.FromArray(readHex(hex));
	}

	static Lerp(a: Color4, b: Color4, t: number, result = new Color4()): Color4 {
		return result.set(a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t, a.a + (b.a - a.a) * t);
	}
}
