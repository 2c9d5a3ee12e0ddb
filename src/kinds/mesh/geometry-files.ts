import { type Geometry, type Mesh, type PlainRecord, vertexKinds } from "korvale";
import type { Need, SceneSaving } from "../files/scene-file-kind.ts";
import { extractBinaryGeometry, fitsBinaryGeometry } from "./binary-geometry.ts";

/** What a geometry's file depends on: the geometry, and the parts of the mesh that stand with it. */
export const getGeometryVersion = (geometry: Geometry, subMeshes: string): string => `${geometry.version} ${subMeshes}`;

/** How a mesh's record speaks of a geometry in a file of its own. */
export interface GeometryLayout {
	/** Of the geometry and of the parts that stand in the same file. */
	version: string;
	subMeshes: string;
	/** Replaces what the record says; null for a geometry that such a file can't hold. */
	values: PlainRecord | null;
	getBytes: () => Uint8Array<ArrayBuffer>;
}

/** Most geometries are the same from one save to the next. */
const layouts = new WeakMap<Geometry, GeometryLayout>();

/** Writes geometry beside the meshes' records, each once however many meshes share it. One for each save. */
export class GeometryFiles {
	private readonly _written = new Map<Geometry, { layout: GeometryLayout; write: Promise<void> }>();

	constructor(private readonly _writer: SceneSaving) {}

	/**
	 * Lets a mesh's record name its geometry's file. `need` gets the write that the record relies on. A geometry that
	 * the file format can't hold goes into `file`.
	 */
	extract(mesh: Mesh, record: PlainRecord, file: PlainRecord, need: Need): void {
		const { geometry } = mesh;
		if (!geometry || !record.geometryId) {
			return;
		}
		const subMeshes = JSON.stringify(record.subMeshes ?? []);
		const written = this._written.get(geometry);
		const layout = written?.layout ?? layOutGeometry(geometry, subMeshes);
		if (!layout.values) {
			file.geometries.vertexData.push(geometry.serializeVertexData());
			return;
		}
		const name = this._writer.getName("geometries", `${geometry.id}.korvalebinarymeshdata`);
		const ownSubMeshes = record.subMeshes;
		record.delayLoadingFile = `${this._writer.relativeScenePath}/${name}`;
		Object.assign(record, layout.values);
		if (layout.subMeshes !== subMeshes) {
			// The file holds the sub-meshes of the mesh that was saved first. Where another mesh has others, they are stored
			// here.
			record.subMeshes = ownSubMeshes;
		}
		const failure = `Failed to write geometry for mesh ${record.name}`;
		const write = written?.write ?? this._writer.saveData(geometry, { name, version: layout.version }, failure, layout.getBytes);
		this._written.set(geometry, { layout, write });
		need(write);
	}
}

/** `subMeshes`: the parts of the mesh that stand with it, as JSON. */
export function layOutGeometry(geometry: Geometry, subMeshes: string): GeometryLayout {
	const version = getGeometryVersion(geometry, subMeshes);
	const known = layouts.get(geometry);
	if (known?.version === version) {
		return known;
	}
	const layout = createLayout(geometry, version, subMeshes);
	layouts.set(geometry, layout);
	return layout;
}

function createLayout(geometry: Geometry, version: string, subMeshes: string): GeometryLayout {
	// The live arrays: nothing is copied unless the file must be written.
	const arrays: PlainRecord = { indices: geometry.getIndices() };
	for (const { key, kind } of vertexKinds) {
		arrays[key] = geometry.getVerticesData(kind, false);
	}
	if (!arrays.positions || !fitsBinaryGeometry(arrays)) {
		return { version, subMeshes, values: null, getBytes: () => new Uint8Array() };
	}
	const values: PlainRecord = { ...getCorners(arrays.positions), _binaryInfo: {}, subMeshes: JSON.parse(subMeshes) };
	return { version, subMeshes, getBytes: extractBinaryGeometry(values, arrays), values };
}

/** Of the undeformed mesh, so that the file doesn't depend on the pose in which the scene was saved. */
export function getCorners(positions: ArrayLike<number>): { boundingBoxMinimum: number[]; boundingBoxMaximum: number[] } {
	const minimum = [positions[0] ?? 0, positions[1] ?? 0, positions[2] ?? 0];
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
	return { boundingBoxMinimum: minimum, boundingBoxMaximum: maximum };
}
