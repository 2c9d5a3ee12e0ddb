import type { Mesh, PlainRecord } from "korvale";
import { noteNewShape } from "../../../../../kinds/mesh/new-shapes.ts";
import { buildShape, findExcess, type ShapeType, shareShape } from "../../../../../kinds/mesh/shapes.ts";
import { toast } from "../../../../../ui/toaster.tsx";
import { getProxy } from "./proxy.ts";

// A shape is built again whenever one of its values changes.

/** The values of a mesh that the editor has built as this shape; null for all others. */
export function getShape(mesh: Mesh, type: ShapeType, rebuild = rebuildShape): PlainRecord | null {
	const record = mesh.metadata;
	if (record?.["type"] !== type) {
		return null;
	}
	return getProxy(record, (key, former) => {
		const excess = findExcess(record);
		if (excess !== null) {
			record[key] = former;
			toast.warning(`"${mesh.name}" keeps its shape: ${Math.round(excess).toLocaleString("en")} vertices are too many.`, {
				id: "large-shape",
			});
		} else if (!mesh.isDisposed()) {
			shareShape(mesh);
			rebuild(mesh);
		}
	});
}

/** All meshes with this geometry are updated, too. */
function rebuildShape(mesh: Mesh): void {
	if (mesh.geometry) {
		buildShape(mesh.metadata!)?.applyToGeometry(mesh.geometry);
		noteNewShape(mesh.geometry.meshes);
	}
}
