import { type Geometry, type Mesh, type PlainRecord, VertexBuffer } from "korvale";
import { extractBinaryGeometry, fitsBinaryGeometry } from "../binary-geometry.ts";
import type { SceneWriter } from "./scene-writer.ts";

/** The arrays of a geometry's record, by the engine's names for their kinds. */
const vertexKinds: Record<string, string> = {
	positions: VertexBuffer.PositionKind,
	normals: VertexBuffer.NormalKind,
	uvs: VertexBuffer.UVKind,
	uv2s: VertexBuffer.UV2Kind,
	uv3s: VertexBuffer.UV3Kind,
	uv4s: VertexBuffer.UV4Kind,
	uv5s: VertexBuffer.UV5Kind,
	uv6s: VertexBuffer.UV6Kind,
	tangents: VertexBuffer.TangentKind,
	colors: VertexBuffer.ColorKind,
	matricesIndices: VertexBuffer.MatricesIndicesKind,
	matricesWeights: VertexBuffer.MatricesWeightsKind,
	matricesIndicesExtra: VertexBuffer.MatricesIndicesExtraKind,
	matricesWeightsExtra: VertexBuffer.MatricesWeightsExtraKind,
};

/** A geometry's record with its live arrays: nothing is copied for a file that needs no writing. */
function getArrays(geometry: Geometry): PlainRecord {
	const arrays = Object.entries(vertexKinds).map(([key, kind]) => [key, geometry.getVerticesData(kind, false)]);
	return { ...Object.fromEntries(arrays), indices: geometry.getIndices() };
}

const noCorner = [0, 0, 0];

/** Writes geometry beside the meshes' records, each once however many meshes share it. One for each save. */
export class GeometryFiles {
	private readonly _written = new Map<string, { subMeshes: string; write: Promise<void> }>();

	constructor(private readonly _writer: SceneWriter) {}

	/**
	 * Lets a mesh's record name its geometry's file. Answers the write that the record relies on, or nothing for a
	 * geometry that the file format has no place for: `file` then holds it.
	 */
	extract(mesh: Mesh, record: PlainRecord, file: PlainRecord): Promise<void> | undefined {
		const { geometry } = mesh;
		if (!geometry || !record.geometryId) {
			return undefined;
		}
		const arrays = getArrays(geometry);
		if (!arrays.positions || !fitsBinaryGeometry(arrays)) {
			file.geometries.vertexData.push(geometry.serializeVertexData());
			return undefined;
		}

		const name = this._writer.getName("geometries", `${geometry.id}.korvalebinarymeshdata`);
		this._writer.savedFiles.add(name);
		const { minimum, maximum } = getCorners(arrays.positions);
		Object.assign(record, {
			delayLoadingFile: `${this._writer.relativeScenePath}/${name}`,
			boundingBoxMinimum: minimum,
			boundingBoxMaximum: maximum,
			_binaryInfo: {},
		});

		const subMeshes = JSON.stringify(record.subMeshes ?? []);
		const written = this._written.get(name);
		if (written && written.subMeshes !== subMeshes) {
			// The file holds the parts of the mesh that came first; these have no place but here.
			const own = record.subMeshes;
			record.subMeshes = [];
			extractBinaryGeometry(record, arrays);
			record.subMeshes = own;
			return written.write;
		}
		const getBytes = extractBinaryGeometry(record, arrays);
		if (written) {
			return written.write;
		}
		const write = this._write(geometry, name, subMeshes, record.name, getBytes);
		this._written.set(name, { subMeshes, write });
		return write;
	}

	private async _write(geometry: Geometry, name: string, subMeshes: string, meshName: string, getBytes: () => Uint8Array): Promise<void> {
		const { data } = this._writer.files;
		const stored = data.get(geometry);
		const { version } = geometry;
		if (stored?.name === name && stored.version === version && stored.subMeshes === subMeshes && this._writer.isStored(name)) {
			return;
		}
		await this._writer.saveData(name, `Failed to write geometry for mesh ${meshName}`, getBytes, () =>
			data.set(geometry, { name, version, subMeshes }),
		);
	}
}

/** Of the undeformed mesh, so that the file doesn't change with the pose in which the scene was saved. */
function getCorners(positions: ArrayLike<number>): { minimum: number[]; maximum: number[] } {
	if (positions.length < 3) {
		return { minimum: noCorner, maximum: noCorner };
	}
	const minimum = [positions[0]!, positions[1]!, positions[2]!];
	const maximum = [...minimum];
	for (let at = 3; at + 2 < positions.length; at += 3) {
		for (let axis = 0; axis < 3; axis++) {
			const value = positions[at + axis]!;
			if (value < minimum[axis]!) {
				minimum[axis] = value;
			} else if (value > maximum[axis]!) {
				maximum[axis] = value;
			}
		}
	}
	return { minimum, maximum };
}
