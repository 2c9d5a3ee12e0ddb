import {
	CreateBoxVertexData,
	CreateCapsuleVertexData,
	CreateCylinderVertexData,
	CreateGroundVertexData,
	CreatePlaneVertexData,
	CreateSphereVertexData,
	CreateTorusKnotVertexData,
	CreateTorusVertexData,
	type PlainRecord,
	type VertexData,
} from "korvale";

// Shapes are built from the values that stand in their mesh's metadata.

const builders = new Map<unknown, (options: PlainRecord) => VertexData>(
	Object.entries({
		Box: CreateBoxVertexData,
		Sphere: CreateSphereVertexData,
		Ground: CreateGroundVertexData,
		Plane: CreatePlaneVertexData,
		Capsule: CreateCapsuleVertexData,
		Cylinder: CreateCylinderVertexData,
		Torus: CreateTorusVertexData,
		TorusKnot: CreateTorusKnotVertexData,
	}),
);

/** One digit too many would take all memory, and the page with it. */
const mostVertices = 2_000_000;

/** Where values have no upper bound of their own. */
const vertexCounts = new Map<unknown, (record: PlainRecord) => number>(
	Object.entries({
		Sphere: ({ segments }) => 2 * (segments + 3) ** 2,
		Ground: ({ subdivisions }) => (subdivisions + 1) ** 2,
	}),
);

export const isShape = (record: PlainRecord | null | undefined): record is PlainRecord => builders.has(record?.["type"]);

/** How many vertices a shape would have that is too large to be built. */
export function findExcess(record: PlainRecord): number | null {
	const count = vertexCounts.get(record["type"])?.(record) ?? 0;
	return count > mostVertices ? count : null;
}

/** Null for other meshes, and for ground with the hills of an image, which has to be read first. */
export function buildShape(record: PlainRecord): VertexData | null {
	return record["heightMapTexturePath"] ? null : (builders.get(record["type"])?.(record) ?? null);
}
