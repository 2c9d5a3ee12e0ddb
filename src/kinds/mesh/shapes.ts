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
	Mesh,
	type PlainRecord,
	VertexBuffer,
	type VertexData,
} from "korvale";

interface Shape {
	build(values: PlainRecord): VertexData;
	/** Of a new one. They stand in the mesh's metadata, and the shape is built again from them after every edit. Some may be left out. */
	values: PlainRecord;
	/** How many vertices it has, where values have no upper bound of their own. */
	count?(values: PlainRecord): number;
}

/** Sizes are in scene units. */
const shapes = {
	Box: { build: CreateBoxVertexData, values: { width: 100, depth: 100, height: 100, sideOrientation: Mesh.FRONTSIDE } },
	Plane: { build: CreatePlaneVertexData, values: { size: 100, sideOrientation: undefined } },
	Ground: {
		build: CreateGroundVertexData,
		values: {
			width: 1024,
			height: 1024,
			subdivisions: 32,
			heightMapTexturePath: null,
			minHeight: 0,
			maxHeight: 150,
			smoothFactor: 0,
			alphaFilter: 0,
			colorFilter: [1, 1, 1],
		},
		count: ({ subdivisions }) => (subdivisions + 1) ** 2,
	},
	Sphere: {
		build: CreateSphereVertexData,
		values: { diameter: 100, segments: 32, sideOrientation: Mesh.FRONTSIDE },
		count: ({ segments }) => 2 * (segments + 3) ** 2,
	},
	Capsule: {
		build: CreateCapsuleVertexData,
		values: { radius: 50, height: 100, subdivisions: 32, topCapSubdivisions: 32, bottomCapSubdivisions: 32 },
	},
	Cylinder: { build: CreateCylinderVertexData, values: { height: 100, diameterTop: 25, diameterBottom: 25, subdivisions: 32 } },
	Torus: { build: CreateTorusVertexData, values: { diameter: 100, thickness: 25, tessellation: 32 } },
	TorusKnot: { build: CreateTorusKnotVertexData, values: { radius: 100, tube: 40, radialSegments: 32, tubularSegments: 64 } },
} satisfies Record<string, Shape>;

export type ShapeType = keyof typeof shapes;

/** The metadata of a new mesh of this shape. */
export const createShapeRecord = (type: ShapeType, change: PlainRecord): PlainRecord =>
	structuredClone({ type, ...shapes[type].values, ...change });

/** The names of all values. */
export const shapeValues: readonly string[] = [...new Set(Object.values(shapes).flatMap(({ values }) => Object.keys(values)))];

const byType = new Map<unknown, Shape>(Object.entries(shapes));

export const isShape = (record: PlainRecord | null | undefined): record is PlainRecord => byType.has(record?.type);

/** A single digit too many could use up all memory and crash the page. */
const maxVertices = 2_000_000;

/** How many vertices a shape would have that is too large to be built. */
export function findExcess(record: PlainRecord): number | null {
	const count = byType.get(record.type)?.count?.(record) ?? 0;
	return count > maxVertices ? count : null;
}

/** Null for other meshes, for those with too many vertices, and for ground with the hills of an image, which has to be read first. */
export function buildShape(record: PlainRecord | null | undefined): VertexData | null {
	const isPossible = isShape(record) && !record.heightMapTexturePath && findExcess(record) === null;
	return isPossible ? byType.get(record.type)!.build(record) : null;
}

const listValues = (type: unknown): string[] => Object.keys(byType.get(type)?.values ?? {});

const describe = (record: PlainRecord): string => JSON.stringify(listValues(record.type).map((name) => record[name] ?? null));

/** Gives the values of a mesh to all that share its geometry, and so have its shape. */
export function shareShape({ metadata, geometry }: Mesh): void {
	for (const { metadata: other } of geometry?.meshes ?? []) {
		if (other && other !== metadata && other.type === metadata?.type) {
			for (const name of listValues(other.type)) {
				other[name] = metadata![name];
			}
		}
	}
}

/** One mesh for each version of the values that the meshes with this geometry have. */
const listVersions = ({ meshes }: Geometry): Mesh[] => [
	...new Map(meshes.flatMap((mesh) => (isShape(mesh.metadata) ? [[describe(mesh.metadata), mesh]] : []))).values(),
];

/**
 * Lets all meshes that share a geometry have the same shape: that of `merged`, whose values come from both sides of a merge, or else the
 * one that matches the geometry. Older versions stored a changed value only with the mesh that was edited.
 */
export function agreeOnShape(geometry: Geometry, merged?: Mesh): void {
	const versions = geometry.meshes.length > 1 ? listVersions(geometry) : [];
	const counting = versions.length > 1 ? (merged ?? versions.find(({ metadata }) => fits(metadata!, geometry))) : undefined;
	if (counting) {
		shareShape(counting);
	}
}

/** Builds a geometry from the values of its meshes, unless it is the same. It is kept if they differ, or it can't be built here. */
export function updateShape(geometry: Geometry): "same" | "built" | "kept" {
	const [mesh, ...others] = listVersions(geometry);
	const data = others.length === 0 ? buildShape(mesh?.metadata) : null;
	if (!data) {
		return "kept";
	}
	if (fits(mesh!.metadata!, geometry)) {
		return "same";
	}
	data.applyToGeometry(geometry);
	return "built";
}

function fits(record: PlainRecord, geometry: Geometry): boolean {
	// The heights of hills can't be known without their image.
	const hasHills = Boolean(record.heightMapTexturePath);
	const data = buildShape({ ...record, heightMapTexturePath: null });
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
