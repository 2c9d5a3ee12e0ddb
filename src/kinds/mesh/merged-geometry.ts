import { type Geometry, type PlainRecord, ReadBinaryGeometry, subMeshValues } from "korvale";
import { findDataEnd } from "../files/data-files.ts";

// When two people change a mesh, git merges its record line by line, but takes the vertex file of one side.

/** How long the file with a mesh's vertices is, as the record says that goes with it. */
export function getGeometrySize(info: PlainRecord): number {
	const ends = Object.entries(info).map(
		([key, { offset, count }]) => offset + 4 * count * (key === "subMeshesAttrDesc" ? subMeshValues.length : 1),
	);
	return Math.max(0, ...ends);
}

/** Whether a geometry file has as many numbers as the record says that goes with it. */
export function hasCounts(content: Uint8Array, info: PlainRecord): boolean {
	const { subMeshesAttrDesc: parts, ...arrays } = info;
	const end = findDataEnd(Object.values(arrays));
	const isSound = parts ? parts.offset === end && parts.count > 0 : !Number.isNaN(end);
	if (!isSound) {
		return false;
	}
	if (getGeometrySize(info) === content.byteLength) {
		return true;
	}
	// Meshes that share a file may have more or fewer parts than the one that wrote it.
	try {
		const { positions, indices } = ReadBinaryGeometry(content, info) as { positions?: Float32Array; indices?: Uint32Array }; // as the file has them
		const count = (positions?.length ?? 0) / 3;
		return !indices?.some((index) => index >= count);
	} catch {
		return false;
	}
}

/** Whether the vertices reach as far as the record says. After a merge of two shapes it says nothing: see `mergeRules.computed`. */
export function hasSize({ extent }: Geometry, { boundingBoxMinimum = [], boundingBoxMaximum = [] }: PlainRecord): boolean {
	const measured = [...(extent ?? [])];
	const recorded: number[] = [...boundingBoxMinimum, ...boundingBoxMaximum];
	// The record may hold more digits than the file.
	const tolerance = 1e-4 * Math.max(...measured.map(Math.abs));
	return measured.every((value, index) => Math.abs(value - recorded[index]!) <= tolerance);
}
