/*
 * Finds where a ray first meets one mesh and reports it as a PickingInfo. Meshes drawn as lines or
 * points are tested in world space, while for surfaces the ray is moved into the mesh's own space
 * and sent through a triangle BVH. Either way one hit record starts at the limit and keeps the
 * nearest hit so far, so thin instances compete through its distance. That distance counts lengths
 * of the ray's direction until it is written to the result in world units. The scratch matrices
 * are shared by all picks, so nothing may keep a reference to them.
 */
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import type { ThinInstances } from "../meshes/thinInstances.ts";
import type { TrianglePredicate } from "../scene/services.ts";
import { trianglesOf } from "./meshTriangles.ts";
import { PickingInfo } from "./pickingInfo.ts";
import { type PrimitiveHit, pickPrimitives, verticesPerPrimitive } from "./pickPrimitives.ts";
import { Ray } from "./ray.ts";
import type { TriangleBvh, TriangleHit } from "./triangleBvh.ts";

interface Question {
	mesh: AbstractMesh;
	triangles: TriangleBvh;
	ray: Ray;
	accepts?: TrianglePredicate;
}

const inverse = new Matrix();
const instanceWorld = new Matrix();

/** The nearest hit on a mesh whose world matrix is up to date, up to `limit` along the ray. */
export function pickMesh(mesh: AbstractMesh, ray: Ray, accepts?: TrianglePredicate, limit = ray.length): PickingInfo {
	const info = new PickingInfo();
	info.ray = ray;
	if (verticesPerPrimitive(mesh) > 0) {
		return pickLinesOrPoints(mesh, info, ray, limit);
	}
	const triangles = trianglesOf(mesh);
	if (!triangles) {
		return info;
	}
	const question = { mesh, triangles, ray, accepts };
	const hit: TriangleHit = { triangle: -1, distance: limit, u: 0, v: 0 };
	const thin = (mesh as { thinInstances?: ThinInstances | null }).thinInstances; // only meshes have them
	// Once a mesh has thin instances, it is tested only where they stand, not at its own place.
	if (!thin || thin.count === 0) {
		intersect(question, mesh.worldMatrix, hit);
	}
	for (let index = 0; thin && index < thin.count; index++) {
		const before = hit.distance;
		intersect(question, thin.get(index).multiplyToRef(mesh.worldMatrix, instanceWorld), hit);
		// Only a strictly nearer hit changes the index: with hits at 80, 60 and 70 it goes 0, 1
		// and stays 1.
		info.thinInstanceIndex = hit.distance < before ? index : info.thinInstanceIndex;
	}
	if (hit.triangle >= 0) {
		// Computed anew because `instanceWorld` now holds the last instance tested, which need not
		// be the one hit.
		const world =
			thin && info.thinInstanceIndex >= 0 ? thin.get(info.thinInstanceIndex).multiply(mesh.worldMatrix) : mesh.worldMatrix.clone();
		describe(info, mesh, ray, hit);
		info._setSource(triangles, world);
	}
	return info;
}

function pickLinesOrPoints(mesh: AbstractMesh, info: PickingInfo, ray: Ray, limit: number): PickingInfo {
	const hit: PrimitiveHit = { part: -1, distance: limit, point: new Vector3() };
	const thin = (mesh as { thinInstances?: ThinInstances | null }).thinInstances; // as above
	if (!thin || thin.count === 0) {
		pickPrimitives(mesh, mesh.worldMatrix, ray, hit);
	}
	for (let index = 0; thin && index < thin.count; index++) {
		const before = hit.distance;
		pickPrimitives(mesh, thin.get(index).multiplyToRef(mesh.worldMatrix, instanceWorld), ray, hit);
		info.thinInstanceIndex = hit.distance < before ? index : info.thinInstanceIndex;
	}
	if (hit.part >= 0) {
		info.hit = true;
		info.pickedMesh = mesh;
		info.pickedPoint = hit.point;
		info.distance = hit.distance * ray.direction.length();
		info.faceId = hit.part;
	}
	return info;
}

function intersect({ mesh, triangles, ray, accepts }: Question, world: Matrix, hit: TriangleHit): void {
	// A mesh scaled to nothing on some axis has no inverse, so it counts as missed.
	if (world.determinant() === 0) {
		return;
	}
	// The direction shrinks with the space: at a scaling of 10, (0, 0, 1) becomes (0, 0, 0.1). A
	// distance of 80 thus means the same in each instance and can be compared.
	const local = Ray.Transform(ray, world.invertToRef(inverse));
	const { origin, direction } = local;
	const test = accepts && testTriangles(mesh, triangles, local, accepts);
	triangles.intersect(origin.x, origin.y, origin.z, direction.x, direction.y, direction.z, hit, test);
}

/**
 * The callback gets vertices and ray in the mesh's own space, where mirroring has not swapped front and back, and the
 * vertices always counterclockwise from the front.
 */
function testTriangles(mesh: AbstractMesh, triangles: TriangleBvh, local: Ray, accepts: TrianglePredicate): (triangle: number) => boolean {
	// Refilled for each triangle, so a predicate that wants to keep a vertex must copy it.
	const vertices = [new Vector3(), new Vector3(), new Vector3()] as const;
	return (triangle) => {
		for (const [number, vertex] of vertices.entries()) {
			const at = triangles.vertexAt(triangle, number) * 3;
			vertex.set(triangles.positions[at]!, triangles.positions[at + 1]!, triangles.positions[at + 2]!);
		}
		const [first, middle, last] = vertices;
		return mesh.hasReversedFaces ? accepts(last, middle, first, local, mesh) : accepts(first, middle, last, local, mesh);
	};
}

function describe(info: PickingInfo, mesh: AbstractMesh, ray: Ray, hit: TriangleHit): void {
	info.hit = true;
	info.pickedMesh = mesh;
	info.pickedPoint = ray.origin.add(ray.direction.scale(hit.distance));
	info.distance = hit.distance * ray.direction.length();
	info.faceId = hit.triangle;
	info.bu = hit.u;
	info.bv = hit.v;
	const index = hit.triangle * 3;
	// Triangle 5 starts at index 15, so it belongs to a part with indexStart 12 and indexCount 6.
	// With no such part, -1 becomes 0 below.
	const part = mesh.subMeshes.findIndex(({ indexStart, indexCount }) => index >= indexStart && index < indexStart + indexCount);
	info.subMeshId = Math.max(0, part);
}
