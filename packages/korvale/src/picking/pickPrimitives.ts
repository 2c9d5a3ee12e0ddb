import type { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { deformPositions, isDeformed } from "../meshes/deformation.ts";
import type { Ray } from "./ray.ts";

/** Distance in page pixels at which a line or point is hit, since these are only a pixel wide. */
const reach = 3;

export interface PrimitiveHit {
	/** Number of the line or point; -1 when nothing was hit. */
	part: number;
	/** In lengths of the ray's direction. */
	distance: number;
	point: Vector3;
}

/** Vertices of each primitive of a mesh that is drawn as lines or points: 2 or 1; 0 for one with a surface. */
export function verticesPerPrimitive(mesh: AbstractMesh): 0 | 1 | 2 {
	return mesh.getClassName() === "LineMesh" ? 2 : mesh.material?.pointsCloud ? 1 : 0;
}

const [from, to, segment, apart] = [new Vector3(), new Vector3(), new Vector3(), new Vector3()];

/** Improves `hit` when a line or point lies nearer. Only rays through a view know how near is near enough. */
export function pickPrimitives(mesh: AbstractMesh, world: Matrix, ray: Ray, hit: PrimitiveHit): void {
	const positions = isDeformed(mesh) ? deformPositions(mesh) : mesh.getVerticesData("position", false);
	if (!positions || !ray.pixelSize) {
		return;
	}
	const { atOrigin, perUnit } = ray.pixelSize;
	const vertices = verticesPerPrimitive(mesh);
	const indices = mesh.getIndices();
	const count = Math.floor((indices?.length || positions.length / 3) / vertices);
	const unit = ray.direction.length();
	const read = (vertex: number, point: Vector3) => {
		const at = (indices?.length ? indices[vertex]! : vertex) * 3;
		Vector3.TransformPoint(point.set(positions[at]!, positions[at + 1]!, positions[at + 2]!), world, point);
	};
	for (let part = 0; part < count; part++) {
		read(part * vertices, from);
		if (vertices === 2) {
			read(part * 2 + 1, to);
			approach(from, to, ray);
		}
		apart.copyFrom(from).subtractInPlace(ray.origin);
		const distance = Vector3.Dot(apart, ray.direction) / (unit * unit);
		if (distance < 0 || distance >= hit.distance) {
			continue;
		}
		const allowed = reach * (atOrigin + perUnit * distance * unit);
		if (apart.subtractInPlace(ray.direction.scale(distance)).lengthSquared() <= allowed * allowed) {
			hit.part = part;
			hit.distance = distance;
			hit.point.copyFrom(from);
		}
	}
}

/** Moves `from` to the point between the two that is nearest to the ray. */
function approach(from: Vector3, to: Vector3, { origin, direction }: Ray): void {
	segment.copyFrom(to).subtractInPlace(from);
	apart.copyFrom(from).subtractInPlace(origin);
	const [a, b, c] = [segment.lengthSquared(), Vector3.Dot(segment, direction), direction.lengthSquared()];
	const [d, e] = [Vector3.Dot(segment, apart), Vector3.Dot(direction, apart)];
	const scale = a * c - b * b;
	// Along the ray, all of it is as near.
	const share = scale > 1e-12 * a * c ? Math.min(1, Math.max(0, (b * e - c * d) / scale)) : 0;
	from.addInPlace(segment.scaleInPlace(share));
}
