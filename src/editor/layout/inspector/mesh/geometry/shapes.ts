import {
	CreateBoxVertexData,
	CreateCapsuleVertexData,
	CreateCylinderVertexData,
	CreatePlaneVertexData,
	CreateSphereVertexData,
	CreateTorusKnotVertexData,
	CreateTorusVertexData,
	type Mesh,
	type PlainRecord,
	type VertexData,
} from "korvale";
import { toast } from "../../../../../ui/toaster.tsx";
import { getProxy } from "./proxy.ts";

// Shapes are built from the values that stand in their mesh's metadata, and built again whenever one of them changes.

const builders = new Map<string, (options: PlainRecord) => VertexData>(
	Object.entries({
		Box: CreateBoxVertexData,
		Sphere: CreateSphereVertexData,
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
const vertexCounts = new Map<string, (record: PlainRecord) => number>(
	Object.entries({
		Sphere: ({ segments }) => 2 * (segments + 3) ** 2,
		Ground: ({ subdivisions }) => (subdivisions + 1) ** 2,
	}),
);

export type ShapeType = "Box" | "Sphere" | "Ground" | "Plane" | "Capsule" | "Cylinder" | "Torus" | "TorusKnot";

/** The values of a mesh that the editor made as such a shape; null for all others. */
export function getShape(mesh: Mesh, type: ShapeType, rebuild = rebuildShape): PlainRecord | null {
	const record = mesh.metadata;
	if (record?.["type"] !== type) {
		return null;
	}
	return getProxy(record, (key, former) => {
		const count = vertexCounts.get(type)?.(record) ?? 0;
		if (count > mostVertices) {
			record[key] = former;
			toast.warning(`"${mesh.name}" keeps its shape: ${Math.round(count).toLocaleString("en")} vertices are too many.`, {
				id: "large-shape",
			});
		} else if (!mesh.isDisposed()) {
			rebuild(mesh);
		}
	});
}

/** All meshes with this geometry follow. */
function rebuildShape(mesh: Mesh): void {
	const build = builders.get(mesh.metadata?.["type"]);
	if (build && mesh.geometry) {
		build(mesh.metadata!).applyToGeometry(mesh.geometry);
	}
}
