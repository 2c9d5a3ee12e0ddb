import {
	CreateBoxVertexData,
	CreateCapsuleVertexData,
	CreateCylinderVertexData,
	CreateGroundVertexData,
	CreatePlaneVertexData,
	CreateSphereVertexData,
	CreateTorusKnotVertexData,
	CreateTorusVertexData,
	type Geometry,
	type Mesh,
	type PlainRecord,
	VertexBuffer,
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

/** From which each is built. */
const valueNames: Readonly<Record<string, readonly string[]>> = {
	Box: ["width", "height", "depth", "sideOrientation"],
	Sphere: ["diameter", "segments", "sideOrientation"],
	Ground: [
		...["width", "height", "subdivisions", "heightMapTexturePath"],
		...["minHeight", "maxHeight", "smoothFactor", "alphaFilter", "colorFilter"],
	],
	Plane: ["size", "sideOrientation"],
	Capsule: ["radius", "height", "subdivisions", "topCapSubdivisions", "bottomCapSubdivisions"],
	Cylinder: ["height", "diameterTop", "diameterBottom", "subdivisions"],
	Torus: ["diameter", "thickness", "tessellation"],
	TorusKnot: ["radius", "tube", "radialSegments", "tubularSegments"],
};

/** A single digit too many could use up all memory and crash the page. */
const maxVertices = 2_000_000;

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
	return count > maxVertices ? count : null;
}

/** Null for other meshes, and for ground with the hills of an image, which has to be read first. */
export function buildShape(record: PlainRecord): VertexData | null {
	return record["heightMapTexturePath"] ? null : (builders.get(record["type"])?.(record) ?? null);
}

const describe = (record: PlainRecord): string => JSON.stringify(valueNames[record["type"]]!.map((name) => record[name] ?? null));

/** Gives the values of a mesh to all that share its geometry, and so have its shape. */
export function shareShape({ metadata, geometry }: Mesh): void {
	for (const { metadata: other } of geometry?.meshes ?? []) {
		if (other && other !== metadata && other["type"] === metadata?.["type"]) {
			for (const name of valueNames[other["type"]] ?? []) {
				other[name] = metadata![name];
			}
		}
	}
}

/**
 * Older versions stored a changed value only with the mesh that was edited. The values that match the geometry count for all
 * meshes that share it.
 */
export function agreeOnShape(geometry: Geometry): void {
	const meshes = geometry.meshes.filter(({ metadata }) => isShape(metadata));
	const versions = new Map(meshes.length > 1 ? meshes.map((mesh) => [describe(mesh.metadata!), mesh]) : []);
	const fitting = versions.size > 1 ? [...versions.values()].find((mesh) => fits(mesh.metadata!, geometry)) : undefined;
	if (fitting) {
		shareShape(fitting);
	}
}

function fits(record: PlainRecord, geometry: Geometry): boolean {
	// The heights of hills can't be known without their image.
	const hasHills = Boolean(record["heightMapTexturePath"]);
	const data = findExcess(record) === null ? buildShape({ ...record, heightMapTexturePath: null }) : null;
	const positions = geometry.getVerticesData(VertexBuffer.PositionKind);
	const indices = geometry.getIndices();
	if (!data?.positions || !positions || data.positions.length !== positions.length || data.indices?.length !== indices?.length) {
		return false;
	}
	const built = [...data.positions];
	const tolerance = 1e-4 * built.reduce((largest, value) => Math.max(largest, Math.abs(value)), 0);
	const isNear = (value: number, at: number) => (hasHills && at % 3 === 1) || Math.abs(value - positions[at]!) <= tolerance;
	return built.every(isNear) && [...data.indices!].every((index, at) => index === indices![at]);
}
