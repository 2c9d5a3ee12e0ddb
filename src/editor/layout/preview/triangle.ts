import { type Ray, Vector3 } from "korvale";

/** Picking never hits back faces, or triangles seen from the side. */
export function isTriangleFacingCamera(p0: Vector3, p1: Vector3, p2: Vector3, ray: Ray): boolean {
	const normal = Vector3.Cross(p0.subtract(p1), p2.subtract(p1));
	return Vector3.Dot(ray.direction, normal) < 0;
}
