import { binaryAttributes, type Geometry, type PlainRecord, ReadBinaryGeometry, subMeshValues } from "korvale";
import { findDataEnd } from "../files/data-files.ts";

// When two people change a mesh, git merges its record line by line, but takes the vertex file of one side.

/**
 * Where a mesh's arrays lie in its geometry file, as the record says that goes with it. Older versions leave out the further ones when
 * they write the file anew, but keep what the record says of them.
 */
export function getLayout({ _binaryInfo, _furtherBinaryInfo }: PlainRecord, content: Uint8Array): PlainRecord {
	const isOlder = getGeometrySize(_binaryInfo ?? {}) === content.byteLength;
	return { ..._binaryInfo, ...(!isOlder && _furtherBinaryInfo) };
}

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
	const partNumbers = parts && { offset: parts.offset, count: parts.count * subMeshValues.length };
	const end = findDataEnd([...Object.values(arrays), ...(parts ? [partNumbers] : [])]);
	if (Number.isNaN(end) || (parts && !(parts.count > 0))) {
		return false;
	}
	if (end === content.byteLength) {
		return true;
	}
	if (binaryAttributes.some(({ descriptor, isFurther }) => isFurther && info[descriptor])) {
		return false;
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
