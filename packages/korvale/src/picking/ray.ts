import type { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { sceneServices } from "../scene/services.ts";
import type { PickingInfo } from "./pickingInfo.ts";
import { pickMesh } from "./pickMesh.ts";

export class Ray {
	origin: Vector3;
	direction: Vector3;
	/** How far it reaches, in lengths of `direction`. */
	length: number;
	/** For a ray through a view, how large a pixel is where it begins, and by how much it grows along a unit of the ray. */
	pixelSize: { atOrigin: number; perUnit: number } | null = null;

	constructor(origin: Vector3, direction: Vector3, length = Number.MAX_VALUE) {
		this.origin = origin;
		this.direction = direction;
		this.length = length;
	}

	/** The nearest hit of one mesh, whether it is visible, enabled, pickable or not. */
	intersectsMesh(mesh: AbstractMesh): PickingInfo {
		mesh.getWorldMatrix();
		return pickMesh(mesh, this);
	}

	/** The same ray in another space. Its direction is not made a unit vector, so that distances along it stay. */
	static Transform(ray: Ray, matrix: Matrix): Ray {
		return new Ray(Vector3.TransformPoint(ray.origin, matrix), Vector3.TransformDirection(ray.direction, matrix), ray.length);
	}
}

sceneServices.createRay = (origin, direction, length) => new Ray(origin, direction, length);
