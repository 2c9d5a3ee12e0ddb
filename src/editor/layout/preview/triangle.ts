import { type AbstractMesh, type Ray, Vector3 } from "korvale";

/** Back faces are only hit where they are drawn, and triangles seen from the side never are. */
export function isTriangleSeen(p0: Vector3, p1: Vector3, p2: Vector3, ray: Ray, { material }: AbstractMesh): boolean {
	const normal = Vector3.Cross(p0.subtract(p1), p2.subtract(p1));
	const away = Vector3.Dot(ray.direction, normal);
	return away < 0 || (away > 0 && material?.backFaceCulling === false);
}
