import { Vector3 } from "./vector3.ts";

/** All points p with normal · p + d = 0. */
export class Plane {
	normal: Vector3;
	d: number;

	constructor(a: number, b: number, c: number, d: number) {
		this.normal = new Vector3(a, b, c);
		this.d = d;
	}

	signedDistanceTo(point: Vector3): number {
		return this.normal.dot(point) + this.d;
	}
}
