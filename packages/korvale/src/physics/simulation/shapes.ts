import type Jolt from "jolt-physics";
import type { Matrix } from "../../maths/matrix.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh, Geometry } from "../../meshes/index.ts";
import type { TransformNode } from "../../scene/transformNode.ts";
import { PhysicsShapeType } from "../physicsKinds.ts";
import type { PhysicsShape } from "../physicsShape.ts";
import type { PhysicsLibrary } from "./library.ts";
import { layLengthwise, measureNode } from "./measure.ts";
import { metres } from "./units.ts";

/** Minimum thickness (half of it, in metres), because a flat body would have no inertia. */
const thinnest = 0.0005;
/** Jolt's convex radius: rounds edges inside of the shape, so that objects slide and come to rest more smoothly. */
const maxRounding = 0.05;
/** With more points, a hull wouldn't fit better, but its contacts would be slower. */
const maxHullPoints = 128;

/** Creates the Jolt shape for a node, with the size of its geometry, relative to its body. The caller has to release it. */
export function createShape(
	library: PhysicsLibrary,
	shape: PhysicsShape,
	node: TransformNode,
	frame: Matrix,
	isMoving: boolean,
): Jolt.Shape {
	const source = (shape.parameters.mesh ?? node) as AbstractMesh; // other nodes have no geometry, which is checked next
	const isMesh = shape.type === PhysicsShapeType.MESH;
	if ((isMesh || shape.type === PhysicsShapeType.CONVEX_HULL) && source.geometry) {
		// Jolt doesn't support collisions between two mesh shapes, and moving bodies must collide with the ground, which may be
		// one.
		const settings = isMesh && !isMoving ? fillMesh(library, source, frame) : fillHull(library, source, frame);
		const built = build(library, settings);
		if (built) {
			return built;
		}
	}
	return createSolid(library, shape, node, frame);
}

function createSolid(
	library: PhysicsLibrary,
	{ type, density, parameters: { size } }: PhysicsShape,
	node: TransformNode,
	frame: Matrix,
): Jolt.Shape {
	const { center, half } = size ? { center: Vector3.Zero(), half: size.scale(0.5) } : measureNode(node, frame);
	const [x, y, z] = [half.x, half.y, half.z].map((value) => Math.max(thinnest, value * metres)) as [number, number, number];
	const { half: length, radius, rotation: turn } = layLengthwise(type, node, new Vector3(x, y, z));
	let solid: Jolt.ConvexShapeSettings;
	if (type === PhysicsShapeType.SPHERE) {
		solid = new library.SphereShapeSettings(Math.max(x, y, z));
	} else if (type === PhysicsShapeType.CAPSULE && length > radius) {
		solid = new library.CapsuleShapeSettings(length - radius, radius);
	} else if (type === PhysicsShapeType.CAPSULE) {
		solid = new library.SphereShapeSettings(radius);
	} else if (type === PhysicsShapeType.CYLINDER) {
		solid = new library.CylinderShapeSettings(length, radius, Math.min(maxRounding, length / 2, radius / 2));
	} else {
		const size = new library.Vec3(x, y, z);
		solid = new library.BoxShapeSettings(size, Math.min(maxRounding, Math.min(x, y, z) / 2));
		library.destroy(size);
	}
	solid.mDensity = density;
	if (center.lengthSquared() === 0 && turn.w === 1) {
		return build(library, solid)!; // these sizes are always valid
	}
	const position = new library.Vec3(center.x * metres, center.y * metres, center.z * metres);
	const rotation = new library.Quat(turn.x, turn.y, turn.z, turn.w);
	const moved = new library.RotatedTranslatedShapeSettings(position, rotation, solid);
	library.destroy(position);
	library.destroy(rotation);
	return build(library, moved)!;
}

/** Frees the settings. Null when Jolt refuses them, for example if all points are on one line. */
function build(library: PhysicsLibrary, settings: Jolt.ShapeSettings): Jolt.Shape | null {
	const result = settings.Create();
	const shape = result.IsValid() ? result.Get() : null;
	shape?.AddRef();
	result.Clear();
	settings.ClearCachedResult();
	library.destroy(settings);
	return shape;
}

const openGeometries = new WeakMap<Geometry, { version: number; isOpen: boolean }>();

/** A number for each position. */
const scatter = (x: number, y: number, z: number, seed: number) =>
	(Math.sin(x * 12.9898 + y * 78.233 + z * 37.719 + seed) * 43_758.5453) % 1;

/** Whether some edges belong to one triangle only, as in a sheet. Of all others, both directions cancel each other in the sum. */
function isOpen(geometry: Geometry, positions: ArrayLike<number>, indices: ArrayLike<number>): boolean {
	const known = openGeometries.get(geometry);
	if (known?.version === geometry.version) {
		return known.isOpen;
	}
	const read = (index: number, seed: number) => scatter(positions[index * 3]!, positions[index * 3 + 1]!, positions[index * 3 + 2]!, seed);
	let sum = 0;
	for (let at = 0; at + 2 < indices.length; at += 3) {
		for (const [a, b] of [
			[0, 1],
			[1, 2],
			[2, 0],
		] as const) {
			const [start, end] = [indices[at + a]!, indices[at + b]!];
			sum += read(start, 1) * read(end, 2) - read(end, 1) * read(start, 2);
		}
	}
	const isOpen = Math.abs(sum) > 1e-6;
	openGeometries.set(geometry, { version: geometry.version, isOpen });
	return isOpen;
}

function fillMesh(library: PhysicsLibrary, mesh: AbstractMesh, frame: Matrix): Jolt.MeshShapeSettings {
	const settings = new library.MeshShapeSettings();
	const vertices = settings.mTriangleVertices;
	const triangles = settings.mIndexedTriangles;
	const vertex = new library.Float3(0, 0, 0);
	const positions = mesh.geometry?.getVerticesData("position", false) ?? new Float32Array();
	const count = positions.length / 3;
	const indices = mesh.geometry?.getIndices() ?? Uint32Array.from({ length: count }, (_, index) => index);
	// What can be walked on from both sides has a second sheet below the first, with vertices of its own: Jolt takes two triangles with
	// the same ones for a mistake.
	const isTwoSided = mesh.material?.backFaceCulling === false && isOpen(mesh.geometry!, positions, indices); // createShape looks for one
	const sheets = isTwoSided ? [0, 1] : [0];
	vertices.reserve(count * sheets.length);
	const point = new Vector3();
	for (const _ of sheets) {
		for (let at = 0; at + 2 < positions.length; at += 3) {
			Vector3.TransformDirection(point.set(positions[at]!, positions[at + 1]!, positions[at + 2]!), frame, point);
			vertex.x = point.x * metres;
			vertex.y = point.y * metres;
			vertex.z = point.z * metres;
			vertices.push_back(vertex);
		}
	}
	library.destroy(vertex);

	// Bodies pass through the back of a triangle, so the winding order has to be Jolt's. Mirrored meshes reverse it.
	const isReversed = mesh.hasReversedFaces !== frame.determinant() < 0;
	const triangle = new library.IndexedTriangle(0, 0, 0, 0);
	triangles.reserve((indices.length / 3) * sheets.length);
	for (const sheet of sheets) {
		const [second, third] = isReversed === (sheet === 0) ? ([1, 2] as const) : ([2, 1] as const);
		for (let at = 0; at + 2 < indices.length; at += 3) {
			triangle.set_mIdx(0, sheet * count + indices[at]!);
			triangle.set_mIdx(1, sheet * count + indices[at + second]!);
			triangle.set_mIdx(2, sheet * count + indices[at + third]!);
			triangles.push_back(triangle);
		}
	}
	library.destroy(triangle);
	settings.Sanitize();
	return settings;
}

function fillHull(library: PhysicsLibrary, mesh: AbstractMesh, frame: Matrix): Jolt.ConvexHullShapeSettings {
	const settings = new library.ConvexHullShapeSettings();
	const point = new library.Vec3(0, 0, 0);
	const points = settings.mPoints;
	for (const { x, y, z } of getOutermostPoints(mesh.geometry?.getVerticesData("position", false) ?? new Float32Array(), frame)) {
		point.Set(x * metres, y * metres, z * metres);
		points.push_back(point);
	}
	library.destroy(point);
	return settings;
}

/** The outermost points in evenly distributed directions. For small meshes, all points. */
function getOutermostPoints(positions: Float32Array, frame: Matrix): Vector3[] {
	const moved: Vector3[] = [];
	for (let at = 0; at + 2 < positions.length; at += 3) {
		const point = new Vector3(positions[at], positions[at + 1], positions[at + 2]);
		moved.push(Vector3.TransformDirection(point, frame, point));
	}
	if (moved.length <= maxHullPoints) {
		return moved;
	}
	const outermost = new Set<Vector3>();
	for (let index = 0; index < maxHullPoints; index++) {
		// A spiral from pole to pole.
		const y = 1 - (2 * (index + 0.5)) / maxHullPoints;
		const ring = Math.sqrt(1 - y * y);
		const angle = index * Math.PI * (3 - Math.sqrt(5));
		const direction = new Vector3(Math.cos(angle) * ring, y, Math.sin(angle) * ring);
		let best = moved[0]!;
		let farthest = -Infinity;
		for (const point of moved) {
			const distance = point.x * direction.x + point.y * direction.y + point.z * direction.z;
			if (distance > farthest) {
				farthest = distance;
				best = point;
			}
		}
		outermost.add(best);
	}
	return [...outermost];
}
