import { Matrix, Quaternion, Vector3 } from "korvale";

export type Axis = 0 | 1 | 2;
export const axisNames = ["x", "y", "z"] as const;

/**
 * Mirrors data along one axis. Mirroring both a position and the space around it changes nothing, so a mirror can be moved from a
 * node to everything below it.
 */
export class Mirror {
	constructor(readonly axis: Axis) {}

	vector(vector: Vector3): Vector3 {
		const values = vector.asArray();
		values[this.axis]! *= -1;
		return Vector3.FromArray(values);
	}

	/** Rotations about the other two axes change their sign. */
	quaternion({ x, y, z, w }: Quaternion): Quaternion {
		const { x: a, y: b, z: c } = this.euler(new Vector3(x, y, z));
		return new Quaternion(a, b, c, w);
	}

	euler(angles: Vector3): Vector3 {
		return this.vector(angles).scaleInPlace(-1);
	}

	matrix(matrix: Matrix): Matrix {
		const mirrored = matrix.clone();
		for (let index = 0; index < 4; index++) {
			if (index !== this.axis) {
				mirrored.m[index * 4 + this.axis]! *= -1;
				mirrored.m[this.axis * 4 + index]! *= -1;
			}
		}
		return mirrored;
	}

	/**
	 * Positions or directions, stored one after another with `size` numbers each. The fourth number of a tangent is its
	 * handedness. Returns a copy, unless the array may be changed.
	 */
	array(values: Float32Array, size = 3, mayChange = false): Float32Array {
		const mirrored = mayChange ? values : values.slice();
		// There are millions of numbers in a model: one loop for each mirrored component is several times as fast as a general
		// one.
		for (const first of size === 4 ? [this.axis, 3] : [this.axis]) {
			for (let at = first; at < mirrored.length; at += size) {
				mirrored[at] = -mirrored[at]!;
			}
		}
		return mirrored;
	}
}

/** The one axis along which a scaling mirrors; null when there is none, or more than one. */
function getMirrorAxis(scaling: Vector3): Axis | null {
	const negative = ([0, 1, 2] as const).filter((axis) => scaling.asArray()[axis]! < 0);
	return negative.length === 1 ? negative[0]! : null;
}

export interface RootMirror {
	mirror: Mirror;
	/** The root's rotation and scaling together are a mirror along one axis without rotation. */
	isRotationCancelled: boolean;
}

/** How a root mirrors everything below it; null when there is nothing to convert. */
export function getRootMirror(scaling: Vector3, rotation: Quaternion): RootMirror | null {
	const axis = getMirrorAxis(scaling);
	if (axis === null) {
		return null;
	}
	const signs = [1, 1, 1];
	signs[axis] = -1;
	const { m } = Matrix.Scaling(signs[0]!, signs[1]!, signs[2]!).multiply(Matrix.FromQuaternion(rotation));
	const isNear = (value: number, wanted: number) => Math.abs(value - wanted) < 1e-6;
	const isOnlySigns = [0, 1, 2].every((row) =>
		[0, 1, 2].every((column) => isNear(row === column ? Math.abs(m[row * 4 + column]!) : m[row * 4 + column]!, row === column ? 1 : 0)),
	);
	const turned = getMirrorAxis(new Vector3(m[0], m[5], m[10]));
	const isRotationCancelled = isOnlySigns && turned !== null;
	return { mirror: new Mirror(isRotationCancelled ? turned : axis), isRotationCancelled };
}
