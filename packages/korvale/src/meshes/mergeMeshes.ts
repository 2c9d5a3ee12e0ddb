import type { Material, MultiMaterial } from "../materials/index.ts";
import { GetClass } from "../misc/registries.ts";
import type { Node, Scene } from "../scene/index.ts";
import { deformNormals, deformPositions, isDeformed } from "./deformation.ts";
import { Mesh } from "./mesh.ts";
import { SubMesh } from "./subMesh.ts";
import { reverseTriangles, VertexData } from "./vertexData.ts";

export interface MergeOptions {
	/** The sources end once they are merged. */
	disposeSource?: boolean;
	/** Without it, a result of more than 65,535 vertices is refused. */
	allow32BitsIndices?: boolean;
	/** One sub-mesh for each source. */
	subdivideWithSubMeshes?: boolean;
	/** One multi-material that holds the sources' materials, with a sub-mesh for each use of one. */
	multiMultiMaterials?: boolean;
	/** Skinned and morphed meshes are merged in the shape in which they are drawn, not in that in which they were made. */
	asShown?: boolean;
	/** The result takes this node as its parent and stands in its space. */
	relativeTo?: Node | null;
}

export function mergeMeshes(meshes: Mesh[], options: MergeOptions): Mesh | null {
	const { disposeSource = true, allow32BitsIndices = true, subdivideWithSubMeshes = false, multiMultiMaterials = false } = options;
	const sources = meshes.filter((mesh) => mesh && mesh.getTotalVertices() > 0);
	const [main] = sources;
	if (!main) {
		return null;
	}
	const vertexCount = sources.reduce((sum, mesh) => sum + mesh.getTotalVertices(), 0);
	if (vertexCount > 65535 && !allow32BitsIndices) {
		throw new Error(`The merged mesh would have ${vertexCount} vertices; without 32-bit indices the limit is 65535.`);
	}
	// The result has no side orientation of its own, only that of the first material.
	const isReversed = main.material?.sideOrientation === 0;
	const space = options.relativeTo?.getWorldMatrix().inverse();
	const read = (mesh: Mesh) => {
		const world = mesh.getWorldMatrix();
		const data = (options.asShown ? readShown(mesh) : VertexData.ExtractFromMesh(mesh)).transform(space ? world.multiply(space) : world);
		if (data.indices && mesh.hasReversedFaces !== isReversed) {
			data.indices = reverseTriangles(data.indices);
		}
		return data;
	};
	const data = read(main).merge(sources.slice(1).map(read));
	const merged = new Mesh(`${main.name}_merged`, main.getScene());
	merged.parent = options.relativeTo ?? null;
	data.applyToMesh(merged);
	merged.checkCollisions = main.checkCollisions;
	merged.material = main.material;
	if (multiMultiMaterials) {
		takeAllMaterials(merged, sources);
	} else if (subdivideWithSubMeshes) {
		divide(merged, sources, (_part, index) => index);
	}
	if (disposeSource) {
		for (const mesh of sources) {
			mesh.dispose();
		}
	}
	return merged;
}

function readShown(mesh: Mesh): VertexData {
	const data = VertexData.ExtractFromMesh(mesh);
	if (isDeformed(mesh)) {
		data.positions = deformPositions(mesh);
		data.normals = deformNormals(mesh);
	}
	return data;
}

/** Sub-meshes of `merged` that lie where the sources' own ones have come to lie. */
function divide(merged: Mesh, sources: Mesh[], materialIndexOf: (part: SubMesh | null, source: number) => number): void {
	merged.subMeshes = [];
	let vertex = 0;
	let index = 0;
	for (const [number, source] of sources.entries()) {
		const [vertices, indices] = [source.getTotalVertices(), source.getTotalIndices() || source.getTotalVertices()];
		const parts = source.subMeshes.length > 1 ? source.subMeshes : [null];
		for (const part of parts) {
			new SubMesh(
				materialIndexOf(part ?? source.subMeshes[0] ?? null, number),
				vertex + (part?.verticesStart ?? 0),
				part?.verticesCount ?? vertices,
				index + (part?.indexStart ?? 0),
				part?.indexCount ?? indices,
				merged,
			);
		}
		vertex += vertices;
		index += indices;
	}
}

function takeAllMaterials(merged: Mesh, sources: Mesh[]): void {
	const materials: (Material | null)[] = [];
	divide(merged, sources, (part, source) => {
		const material = part?.getMaterial() ?? sources[source]!.material;
		const known = materials.indexOf(material);
		return known >= 0 ? known : materials.push(material) - 1;
	});
	// By name, since the materials import this module.
	const type = GetClass("KORVALE.MultiMaterial") as (new (name: string, scene: Scene) => MultiMaterial) | undefined;
	if (!type) {
		throw new Error('Merging into a multi-material needs the whole engine package: import it from "korvale".');
	}
	const material = new type(merged.name, merged.getScene());
	material.subMaterials = materials;
	merged.material = material;
}
