import type { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { trianglesOf } from "../picking/meshTriangles.ts";
import { sceneServices } from "../scene/services.ts";
import { closestPointOnTriangle } from "./closestPoint.ts";

/** A mover is pushed out of what it has run into several times, since one wall may push it into the next. */
const pushes = 4;
const smallest = 1e-3;

const corners = [new Vector3(), new Vector3(), new Vector3()] as const;
const nearest = new Vector3();

/**
 * Moves a mesh by an offset in the world, as far as the meshes with `checkCollisions` let it, and along them where it
 * meets one at a slant. It takes part as the ellipsoid that fills its box.
 */
export function moveWithCollisions(mover: AbstractMesh, offset: Vector3): void {
	const { minimumWorld: low, maximumWorld: high } = mover.getBoundingInfo().boundingBox;
	const radii = high.subtract(low).scale(0.5);
	radii.set(Math.max(radii.x, smallest), Math.max(radii.y, smallest), Math.max(radii.z, smallest));
	const start = Vector3.Lerp(low, high, 0.5);
	const center = start.clone();
	const obstacles = findObstacles(mover, start, offset, radii);

	// In small steps, so that nothing is jumped over.
	const steps = Math.max(1, Math.ceil((2 * offset.length()) / Math.min(radii.x, radii.y, radii.z)));
	const step = offset.scale(1 / steps);
	for (let count = 0; count < steps; count++) {
		center.addInPlace(step);
		for (let push = 0; push < pushes && pushOut(center, radii, obstacles); push++) {
			// Until nothing pushes any more.
		}
	}
	mover.setAbsolutePosition(mover.getAbsolutePosition().add(center.subtract(start)));
}

interface Obstacle {
	triangles: NonNullable<ReturnType<typeof trianglesOf>>;
	world: Matrix;
	toMesh: Matrix;
}

/** What stands on the way. Whatever hangs below the mover goes along with it. */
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
		.flatMap((mesh) => {
			const triangles = trianglesOf(mesh);
			const world = mesh.getWorldMatrix();
			return triangles && world.determinant() !== 0 ? [{ triangles, world, toMesh: world.inverse() }] : [];
		});
}

/** Moves the ellipsoid out of the deepest contact. False when nothing reaches into it. */
function pushOut(center: Vector3, radii: Vector3, obstacles: readonly Obstacle[]): boolean {
	let deepest = 1 - 1e-6;
	const push = new Vector3();
	for (const { triangles, world, toMesh } of obstacles) {
		const [low, high] = getBoxInMesh(center, radii, toMesh);
		triangles.visitBox(low, high, (triangle) => {
			// In a space where the ellipsoid is a ball of radius 1 around the origin.
			for (const [number, corner] of corners.entries()) {
				const at = triangles.vertexAt(triangle, number) * 3;
				corner.set(triangles.positions[at]!, triangles.positions[at + 1]!, triangles.positions[at + 2]!);
				Vector3.TransformPoint(corner, world, corner);
				corner.set((corner.x - center.x) / radii.x, (corner.y - center.y) / radii.y, (corner.z - center.z) / radii.z);
			}
			const distance = closestPointOnTriangle(origin, corners[0], corners[1], corners[2], nearest).length();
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
	const places = [-1, 1].flatMap((x) =>
		[-1, 1].flatMap((y) =>
			[-1, 1].map((z) =>
				Vector3.TransformPoint(new Vector3(center.x + x * radii.x, center.y + y * radii.y, center.z + z * radii.z), toMesh),
			),
		),
	);
	return [places.reduce(Vector3.Minimize).asArray(), places.reduce(Vector3.Maximize).asArray()];
}

sceneServices.moveWithCollisions = moveWithCollisions;
