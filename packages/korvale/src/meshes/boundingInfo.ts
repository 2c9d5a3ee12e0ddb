import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";

/** Only read: a matrix for each mesh would take longer than all the rest of its bounds. */
const unmoved = new Matrix();

/** The local box, and the box along the world's axes that holds it. */
export class BoundingBox {
	readonly minimum = new Vector3();
	readonly maximum = new Vector3();
	readonly center = new Vector3();
	/** Half the size on each axis. */
	readonly extendSize = new Vector3();
	readonly minimumWorld = new Vector3();
	readonly maximumWorld = new Vector3();
	readonly centerWorld = new Vector3();
	readonly extendSizeWorld = new Vector3();
	private _world = unmoved;

	/** The eight corners of the local box, in the world. */
	get vectorsWorld(): Vector3[] {
		const { minimum: low, maximum: high } = this;
		return Array.from({ length: 8 }, (_, corner) =>
			Vector3.TransformPoint(
				new Vector3(corner & 1 ? high.x : low.x, corner & 2 ? high.y : low.y, corner & 4 ? high.z : low.z),
				this._world,
			),
		);
	}

	_setExtent(lowX: number, lowY: number, lowZ: number, highX: number, highY: number, highZ: number): void {
		this.minimum.set(lowX, lowY, lowZ);
		this.maximum.set(highX, highY, highZ);
		this.center.set((lowX + highX) / 2, (lowY + highY) / 2, (lowZ + highZ) / 2);
		this.extendSize.set((highX - lowX) / 2, (highY - lowY) / 2, (highZ - lowZ) / 2);
	}

	_update(world: Matrix): void {
		this._world = world;
		const { m } = world;
		const { x, y, z } = this.extendSize;
		const center = Vector3.TransformPoint(this.center, world, this.centerWorld);
		const half = this.extendSizeWorld.set(
			Math.abs(m[0]!) * x + Math.abs(m[4]!) * y + Math.abs(m[8]!) * z,
			Math.abs(m[1]!) * x + Math.abs(m[5]!) * y + Math.abs(m[9]!) * z,
			Math.abs(m[2]!) * x + Math.abs(m[6]!) * y + Math.abs(m[10]!) * z,
		);
		this.minimumWorld.set(center.x - half.x, center.y - half.y, center.z - half.z);
		this.maximumWorld.set(center.x + half.x, center.y + half.y, center.z + half.z);
	}
}

/** The sphere around the local box. */
export class BoundingSphere {
	readonly center = new Vector3();
	radius = 0;
	/** The corners of the box that the sphere was built from. */
	readonly minimum = new Vector3();
	readonly maximum = new Vector3();
	readonly centerWorld = new Vector3();
	radiusWorld = 0;

	_setBox(box: BoundingBox): void {
		this.minimum.copyFrom(box.minimum);
		this.maximum.copyFrom(box.maximum);
		this.center.copyFrom(box.center);
		this.radius = box.extendSize.length();
	}

	_update(world: Matrix): void {
		const { m } = world;
		const max = Math.max(
			m[0]! * m[0]! + m[1]! * m[1]! + m[2]! * m[2]!,
			m[4]! * m[4]! + m[5]! * m[5]! + m[6]! * m[6]!,
			m[8]! * m[8]! + m[9]! * m[9]! + m[10]! * m[10]!,
		);
		Vector3.TransformPoint(this.center, world, this.centerWorld);
		this.radiusWorld = this.radius * Math.sqrt(max);
	}
}

export class BoundingInfo {
	readonly boundingBox = new BoundingBox();
	readonly boundingSphere = new BoundingSphere();

	constructor(minimum: Vector3, maximum: Vector3, world: Matrix = unmoved) {
		this._setExtent(minimum.x, minimum.y, minimum.z, maximum.x, maximum.y, maximum.z);
		this.update(world);
	}

	get minimum(): Vector3 {
		return this.boundingBox.minimum;
	}

	get maximum(): Vector3 {
		return this.boundingBox.maximum;
	}

	/** Carries box and sphere into the world. */
	update(world: Matrix): void {
		this.boundingBox._update(world);
		this.boundingSphere._update(world);
	}

	_setExtent(lowX: number, lowY: number, lowZ: number, highX: number, highY: number, highZ: number): void {
		this.boundingBox._setExtent(lowX, lowY, lowZ, highX, highY, highZ);
		this.boundingSphere._setBox(this.boundingBox);
	}
}
