/*
 * Three-component vector arithmetic, plus the transforms that carry points and directions through
 * a 4 × 4 matrix and between world space and the screen. Vectors are treated as rows: the matrix
 * holds its translation in elements 12 to 14, and products list the first transform first. Project
 * and Unproject both combine their matrices and leave the division by w to TransformPoint.
 * In-place methods change the vector they are called on, while add, scale, cross and the like
 * return a new one.
 */
import type { Matrix } from "./matrix.ts";
import { Quaternion } from "./quaternion.ts";
import type { Viewport } from "./viewport.ts";

export class Vector3 {
	x = 0;
	y = 0;
	z = 0;

	constructor(x = 0, y = 0, z = 0) {
		this.x = x;
		this.y = y;
		this.z = z;
	}

	getClassName(): string {
		return "Vector3";
	}

	set(x: number, y: number, z: number): this {
		this.x = x;
		this.y = y;
		this.z = z;
		return this;
	}

	clone(): Vector3 {
		return new Vector3(this.x, this.y, this.z);
	}

	copyFrom(other: Vector3): this {
		return this.set(other.x, other.y, other.z);
	}

	equals(other: Vector3 | null | undefined): boolean {
		return !!other && this.x === other.x && this.y === other.y && this.z === other.z;
	}

	/**
	 * Compares each axis on its own, limit included, so two vectors that pass may lie slightly
	 * more than epsilon apart.
	 */
	equalsWithEpsilon(other: Vector3 | null | undefined, epsilon = 0.001): boolean {
		return (
			!!other && Math.abs(this.x - other.x) <= epsilon && Math.abs(this.y - other.y) <= epsilon && Math.abs(this.z - other.z) <= epsilon
		);
	}

	asArray(): number[] {
		return [this.x, this.y, this.z];
	}

	toString(): string {
		return `(${this.asArray().join(", ")})`;
	}

	add(other: Vector3): Vector3 {
		return new Vector3(this.x + other.x, this.y + other.y, this.z + other.z);
	}

	addInPlace(other: Vector3): this {
		return this.set(this.x + other.x, this.y + other.y, this.z + other.z);
	}

	subtract(other: Vector3): Vector3 {
		return new Vector3(this.x - other.x, this.y - other.y, this.z - other.z);
	}

	subtractInPlace(other: Vector3): this {
		return this.set(this.x - other.x, this.y - other.y, this.z - other.z);
	}

	multiply(other: Vector3): Vector3 {
		return new Vector3(this.x * other.x, this.y * other.y, this.z * other.z);
	}

	scale(factor: number): Vector3 {
		return new Vector3(this.x * factor, this.y * factor, this.z * factor);
	}

	scaleInPlace(factor: number): this {
		return this.set(this.x * factor, this.y * factor, this.z * factor);
	}

	negate(): Vector3 {
		return new Vector3(-this.x, -this.y, -this.z);
	}

	dot(other: Vector3): number {
		return this.x * other.x + this.y * other.y + this.z * other.z;
	}

	/**
	 * Perpendicular to both inputs. The order matters, since swapping them flips the sign: (1, 0,
	 * 0) with (0, 1, 0) gives (0, 0, 1). Parallel vectors give zero.
	 */
	cross(other: Vector3): Vector3 {
		return new Vector3(this.y * other.z - this.z * other.y, this.z * other.x - this.x * other.z, this.x * other.y - this.y * other.x);
	}

	lengthSquared(): number {
		return this.dot(this);
	}

	length(): number {
		return Math.sqrt(this.lengthSquared());
	}

	/** A vector of length 0 stays as it is. */
	normalize(): this {
		return this.scaleInPlace(1 / (this.length() || 1));
	}

	/** Takes the three numbers for Euler angles: rotates about y, then x, then z. */
	toQuaternion(): Quaternion {
		return Quaternion.FromEulerAngles(this.x, this.y, this.z);
	}

	static Zero(): Vector3 {
		return new Vector3(0, 0, 0);
	}

	static One(): Vector3 {
		return new Vector3(1, 1, 1);
	}

	static Up(): Vector3 {
		return new Vector3(0, 1, 0);
	}

	static Right(): Vector3 {
		return new Vector3(1, 0, 0);
	}

	static Forward(): Vector3 {
		return new Vector3(0, 0, 1);
	}

	static FromArray(array: ArrayLike<number>, offset = 0): Vector3 {
		return new Vector3(array[offset], array[offset + 1], array[offset + 2]);
	}

	static Dot(a: Vector3, b: Vector3): number {
		return a.dot(b);
	}

	static Cross(a: Vector3, b: Vector3): Vector3 {
		return a.cross(b);
	}

	static DistanceSquared(a: Vector3, b: Vector3): number {
		return (a.x - b.x) ** 2 + (a.y - b.y) ** 2 + (a.z - b.z) ** 2;
	}

	static Distance(a: Vector3, b: Vector3): number {
		return Math.sqrt(Vector3.DistanceSquared(a, b));
	}

	/**
	 * The new values are computed before set writes them, so result may be a or b itself.
	 */
	static Lerp(a: Vector3, b: Vector3, t: number, result = new Vector3()): Vector3 {
		return result.set(a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t, a.z + (b.z - a.z) * t);
	}

	static Minimize(a: Vector3, b: Vector3): Vector3 {
		return new Vector3(Math.min(a.x, b.x), Math.min(a.y, b.y), Math.min(a.z, b.z));
	}

	static Maximize(a: Vector3, b: Vector3): Vector3 {
		return new Vector3(Math.max(a.x, b.x), Math.max(a.y, b.y), Math.max(a.z, b.z));
	}

	/** Transforms a point by a matrix, including the division by w. */
	static TransformPoint(point: Vector3, matrix: Matrix, result = new Vector3()): Vector3 {
		const { m } = matrix;
		// Read out before the write, so result may be the point itself.
		const { x, y, z } = point;
		const w = x * m[3]! + y * m[7]! + z * m[11]! + m[15]!;
		// Without perspective w is 1 and the division changes nothing; with w = 2 each coordinate
		// is halved. Dividing by a w of 0 would give Infinity or NaN, so the undivided values are
		// kept.
		const scale = w === 0 ? 1 : 1 / w;
		return result.set(
			(x * m[0]! + y * m[4]! + z * m[8]! + m[12]!) * scale,
			(x * m[1]! + y * m[5]! + z * m[9]! + m[13]!) * scale,
			(x * m[2]! + y * m[6]! + z * m[10]! + m[14]!) * scale,
		);
	}

	/** Transforms a direction by a matrix, ignoring its translation. */
	static TransformDirection(direction: Vector3, matrix: Matrix, result = new Vector3()): Vector3 {
		const { m } = matrix;
		const { x, y, z } = direction;
		// Leaves out elements 12 to 14 and w. The length follows the matrix's scale, so normalize
		// afterwards if a unit vector is needed.
		return result.set(x * m[0]! + y * m[4]! + z * m[8]!, x * m[1]! + y * m[5]! + z * m[9]!, x * m[2]! + y * m[6]! + z * m[10]!);
	}

	/** World point → x and y in render pixels from the top left corner, z = depth from 0 to 1. `viewport` is in pixels. */
	static Project(point: Vector3, world: Matrix, viewProjection: Matrix, viewport: Viewport): Vector3 {
		const clip = Vector3.TransformPoint(point, world.multiply(viewProjection));
		// y is flipped because pixels count downwards: in an 800 × 600 viewport at (0, 0), clip
		// coordinates (0.5, 0.5) land at (600, 150).
		return clip.set(viewport.x + (viewport.width * (1 + clip.x)) / 2, viewport.y + (viewport.height * (1 - clip.y)) / 2, clip.z);
	}

	/** The inverse of `Project`, for a view of width × height pixels. */
	static Unproject(screen: Vector3, width: number, height: number, world: Matrix, view: Matrix, projection: Matrix): Vector3 {
		// Reverses that mapping: (600, 150) in 800 × 600 becomes (0.5, 0.5) again. No viewport
		// offset is subtracted, so screen counts from the view's own top left corner.
		const clip = new Vector3((screen.x / width) * 2 - 1, 1 - (screen.y / height) * 2, screen.z);
		return Vector3.TransformPoint(clip, world.multiply(view).multiply(projection).inverse());
	}
}
