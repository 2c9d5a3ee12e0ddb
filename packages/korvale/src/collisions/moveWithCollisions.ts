import type { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh, Mesh } from "../meshes/index.ts";
import { trianglesOf } from "../picking/meshTriangles.ts";
import type { Node } from "../scene/index.ts";
import { sceneServices } from "../scene/services.ts";
import { closestPointOnTriangle } from "./closestPoint.ts";

/** A mesh is pushed out of obstacles several times, because one wall may push it into the next. */
const pushes = 4;
const minRadius = 1e-3;

const vertices = [new Vector3(), new Vector3(), new Vector3()] as const;
const nearest = new Vector3();

/**
 * Moves a mesh in world space until it collides with a mesh with `checkCollisions`, and slides along surfaces that it meets at an
 * angle. Its shape is the ellipsoid that fills its bounding box, or that of all below it if it has no geometry.
 */
export function moveWithCollisions(mover: AbstractMesh, offset: Vector3): void {
	// The root of an imported figure has no shape of its own.
	const { min: low, max: high } = mover.getHierarchyBoundingVectors(mover.getTotalVertices() === 0);
	const radii = high.subtract(low).scale(0.5);
	radii.set(Math.max(radii.x, minRadius), Math.max(radii.y, minRadius), Math.max(radii.z, minRadius));
	const start = Vector3.Lerp(low, high, 0.5);
	const center = start.clone();
	const obstacles = findObstacles(mover, start, offset, radii);

	// In small steps, so that it can't pass through thin obstacles.
	const steps = Math.max(1, Math.ceil((2 * offset.length()) / Math.min(radii.x, radii.y, radii.z)));
	const step = offset.scale(1 / steps);
	for (let count = 0; count < steps; count++) {
		center.addInPlace(step);
		for (let push = 0; push < pushes && pushOut(center, radii, obstacles); push++) {
			// Until there is no contact left.
		}
	}
	mover.setAbsolutePosition(mover.getAbsolutePosition().add(center.subtract(start)));
}

interface Obstacle {
	triangles: NonNullable<ReturnType<typeof trianglesOf>>;
	world: Matrix;
	toMesh: Matrix;
}

/** Exported scenes have invisible meshes that collide in place of their parent. */
const isStandIn = (node: Node | null): boolean => node?.metadata?.isCollisionMesh === true;

/** Whether a mesh that collides does so for itself, and not another one for it: its parent, or the mesh of which it is a level of detail. */
function isObstacle(mesh: AbstractMesh): boolean {
	if ((mesh as Mesh)._masterMesh) {
		return false;
	}
	const switched = isStandIn(mesh) ? (mesh.parent as Partial<AbstractMesh> | null) : mesh; // a script may have given it any parent
	return switched?.checkCollisions !== false && !mesh.getChildren().some(isStandIn);
}

/** The meshes with which it can collide. Its own children move with it. */
function findObstacles(mover: AbstractMesh, start: Vector3, offset: Vector3, radii: Vector3): Obstacle[] {
	const end = start.add(offset);
	const low = Vector3.Minimize(start, end).subtract(radii.scale(2));
	const high = Vector3.Maximize(start, end).add(radii.scale(2));
	const isNear = (mesh: AbstractMesh) => {
		const { minimumWorld: from, maximumWorld: to } = mesh.getBoundingInfo().boundingBox;
		return from.x <= high.x && from.y <= high.y && from.z <= high.z && to.x >= low.x && to.y >= low.y && to.z >= low.z;
	};
	return mover
		.getScene()
		.meshes.filter((mesh) => mesh.checkCollisions && mesh !== mover && mesh.isEnabled() && !mesh.isDescendantOf(mover) && isNear(mesh))
		.filter(isObstacle)
		.flatMap((mesh) => {
			const triangles = trianglesOf(mesh);
			const world = mesh.getWorldMatrix();
			return triangles && world.determinant() !== 0 ? [{ triangles, world, toMesh: world.inverse() }] : [];
		});
}

/** Moves the ellipsoid out of the deepest contact. Returns false when there is none. */
function pushOut(center: Vector3, radii: Vector3, obstacles: readonly Obstacle[]): boolean {
	let deepest = 1 - 1e-6;
	const push = new Vector3();
	for (const { triangles, world, toMesh } of obstacles) {
		const [low, high] = getBoxInMesh(center, radii, toMesh);
		triangles.visitBox(low, high, (triangle) => {
			// In a space in which the ellipsoid is a sphere of radius 1 around the origin.
			for (const [number, vertex] of vertices.entries()) {
				const at = triangles.vertexAt(triangle, number) * 3;
				vertex.set(triangles.positions[at]!, triangles.positions[at + 1]!, triangles.positions[at + 2]!);
				Vector3.TransformPoint(vertex, world, vertex);
				vertex.set((vertex.x - center.x) / radii.x, (vertex.y - center.y) / radii.y, (vertex.z - center.z) / radii.z);
			}
			const distance = closestPointOnTriangle(origin, vertices[0], vertices[1], vertices[2], nearest).length();
			if (distance < deepest && distance > 0) {
				deepest = distance;
				push.copyFrom(nearest).scaleInPlace((distance - 1) / distance);
			}
		});
	}
	center.addInPlace(push.multiply(radii));
	return push.lengthSquared() > 0;
}

const origin = Vector3.Zero();

function getBoxInMesh(center: Vector3, radii: Vector3, toMesh: Matrix): [low: number[], high: number[]] {
	const corners = [-1, 1].flatMap((x) =>
		[-1, 1].flatMap((y) =>
			[-1, 1].map((z) =>
				Vector3.TransformPoint(new Vector3(center.x + x * radii.x, center.y + y * radii.y, center.z + z * radii.z), toMesh),
			),
		),
	);
	return [corners.reduce(Vector3.Minimize).asArray(), corners.reduce(Vector3.Maximize).asArray()];
}

sceneServices.moveWithCollisions = moveWithCollisions;
