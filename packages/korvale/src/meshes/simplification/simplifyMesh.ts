import { TimeSlicer } from "../../misc/timeSlicer.ts";
import { Geometry } from "../geometry.ts";
import { Mesh } from "../mesh.ts";
import { computeNormals } from "../normals.ts";
import { elementSizeOf, vertexKinds } from "../vertexBuffer.ts";
import { VertexData } from "../vertexData.ts";
import { collapseEdges } from "./collapseEdges.ts";
import { weldVertices } from "./weldVertices.ts";

export interface SimplificationLevel {
	/** From this distance on, the simplified mesh is drawn instead of the mesh. */
	distance: number;
	/** The share of the triangles that is to stay, from 0 to 1. */
	quality: number;
	/** Welds vertices at one position first, so that seams of normals and texture coordinates don't hold the shape. */
	optimizeMesh?: boolean;
}

export async function simplifyMesh(
	mesh: Mesh,
	levels: SimplificationLevel[],
	onSuccess?: (mesh: Mesh, level: number) => void,
): Promise<void> {
	for (const [number, level] of levels.entries()) {
		const source = VertexData.ExtractFromMesh(mesh, false);
		const data = source.positions && source.indices && (await simplifyData(source, source.positions, source.indices, level));
		if (mesh.isDisposed() || mesh.getScene().isDisposed) {
			return;
		}
		// Only now: a save during the simplification must not find a mesh without geometry in the scene.
		const simplified = new Mesh(`${mesh.name}-lod${number}`, mesh.getScene());
		if (data) {
			if (level.optimizeMesh && data.positions && data.normals && data.indices) {
				computeNormals(data.positions, data.indices, data.normals, mesh.hasReversedFaces);
			}
			new Geometry(simplified.id, mesh.getScene(), data, false, simplified);
		}
		simplified.material = mesh.material;
		simplified.sideOrientation = mesh.sideOrientation;
		simplified.skeleton = mesh.skeleton;
		mesh.addLODLevel(level.distance, simplified);
		onSuccess?.(simplified, number);
	}
}

async function simplifyData(
	source: VertexData,
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	{ quality, optimizeMesh = false }: SimplificationLevel,
): Promise<VertexData> {
	const pauses = new TimeSlicer();
	const triangles = optimizeMesh ? await weldVertices(positions, indices, pauses) : Uint32Array.from(indices);
	const wanted = Math.max(1, Math.round((indices.length / 3) * Math.min(1, Math.max(0, quality))));
	const kept = await collapseEdges(positions, triangles, wanted, pauses);
	return keepVertices(source, kept, positions.length / 3);
}

/** Only the vertices that the triangles still use. */
function keepVertices(source: VertexData, triangles: Uint32Array, vertexCount: number): VertexData {
	const newIndexOf = new Int32Array(vertexCount).fill(-1);
	const kept: number[] = [];
	const data = new VertexData();
	data.indices = Uint32Array.from(triangles, (vertex) => {
		if (newIndexOf[vertex]! < 0) {
			newIndexOf[vertex] = kept.push(vertex) - 1;
		}
		return newIndexOf[vertex]!;
	});
	for (const { kind, field } of vertexKinds) {
		const from = source[field];
		if (!from) {
			continue;
		}
		const size = elementSizeOf(kind, from.length, vertexCount);
		const to = new Float32Array(kept.length * size);
		for (const [index, vertex] of kept.entries()) {
			for (let part = 0; part < size; part++) {
				to[index * size + part] = from[vertex * size + part]!;
			}
		}
		data[field] = to;
	}
	return data;
}
