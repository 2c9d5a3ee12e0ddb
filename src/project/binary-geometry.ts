import { files } from "desktop-shell/page";
import type { PlainRecord } from "korvale";

// Vertex data leaves the JSON for files of their own: the arrays back to back, 32 bits a number, low byte first. The
// record keeps where each array lies.

/** Where one array lies in its file. */
export interface BinaryAttributeDescriptor {
	/** Elements; for sub-meshes the sub-meshes. */
	count: number;
	/** Of no use to readers: bone weights and tangents come with 4 a vertex all the same. */
	stride: number;
	/** In bytes. */
	offset: number;
	/** 1: floats, 0: integers. */
	dataType: 0 | 1;
}

interface Attribute {
	/** In the geometry's record, and null in the mesh's. */
	key: string;
	descriptor: string;
	stride: number;
	isInteger?: boolean;
	/** Set to true in the mesh's record when there is such an array. */
	flag?: string;
}

/** In the order of the file. */
const attributes: Attribute[] = [
	{ key: "positions", descriptor: "positionsAttrDesc", stride: 3 },
	{ key: "normals", descriptor: "normalsAttrDesc", stride: 3 },
	{ key: "uvs", descriptor: "uvsAttrDesc", stride: 2, flag: "hasUVs" },
	{ key: "uv2s", descriptor: "uvs2AttrDesc", stride: 2, flag: "hasUVs2" },
	{ key: "tangents", descriptor: "tangetsAttrDesc", stride: 3 }, // spelt so in every file
	{ key: "colors", descriptor: "colorsAttrDesc", stride: 4 },
	{ key: "matricesIndices", descriptor: "matricesIndicesAttrDesc", stride: 1, isInteger: true, flag: "hasMatricesIndices" },
	{ key: "matricesWeights", descriptor: "matricesWeightsAttrDesc", stride: 2, flag: "hasMatricesWeights" },
	{ key: "indices", descriptor: "indicesAttrDesc", stride: 1, isInteger: true },
];

/** Arrays for which the files have no place. */
const inlineOnly = ["uv3s", "uv4s", "uv5s", "uv6s", "matricesIndicesExtra", "matricesWeightsExtra"];

const subMeshValues = ["materialIndex", "verticesStart", "verticesCount", "indexStart", "indexCount"] as const;

type Numbers = ArrayLike<number>;

/** Whether the file format can hold a geometry. Others stay in their mesh's JSON, so that nothing of them is lost. */
export function fitsBinaryGeometry(geometry: PlainRecord): boolean {
	const bones: Numbers = geometry.matricesIndices ?? [];
	for (let at = 0; at < bones.length; at++) {
		if (bones[at]! < 0 || bones[at]! > 255) {
			return false;
		}
	}
	return !inlineOnly.some((key) => geometry[key]?.length);
}

/**
 * Moves the arrays out of a mesh's record, which keeps their places under `_binaryInfo`. The answer makes the bytes,
 * for those who write them; meshes that share a geometry all take their places from here, but one writes.
 */
export function extractBinaryGeometry(mesh: PlainRecord, geometry: PlainRecord): () => Uint8Array<ArrayBuffer> {
	const parts: { source: Numbers; isInteger: boolean; isPacked: boolean; length: number }[] = [];
	let offset = 0;
	const add = (descriptor: string, stride: number, count: number, part: (typeof parts)[number]) => {
		mesh._binaryInfo[descriptor] = { count, stride, offset, dataType: part.isInteger ? 0 : 1 } satisfies BinaryAttributeDescriptor;
		parts.push(part);
		offset += part.length * 4;
	};

	for (const { key, descriptor, stride, isInteger = false, flag } of attributes) {
		const source: Numbers | null | undefined = geometry[key];
		if (!source) {
			continue;
		}
		const isPacked = key === "matricesIndices";
		const length = isPacked ? Math.ceil(source.length / 4) : source.length;
		add(descriptor, stride, length, { source, isInteger, isPacked, length });
		mesh[key] = null;
		if (flag) {
			mesh[flag] = true;
		}
	}
	const subMeshes: PlainRecord[] = mesh.subMeshes ?? [];
	if (subMeshes.length > 0) {
		const source = subMeshes.flatMap((part) => subMeshValues.map((name) => part[name]));
		add("subMeshesAttrDesc", 5, subMeshes.length, { source, isInteger: true, isPacked: false, length: source.length });
		mesh.subMeshes = null;
	}

	const size = offset;
	return () => {
		const buffer = new ArrayBuffer(size);
		let start = 0;
		for (const { source, isInteger, isPacked, length } of parts) {
			const target = isInteger ? new Int32Array(buffer, start, length) : new Float32Array(buffer, start, length);
			if (isPacked) {
				packBoneIndices(source, target);
			} else {
				target.set(source);
			}
			start += length * 4;
		}
		return new Uint8Array(buffer);
	};
}

/** Four bones a word, the first in the lowest byte. */
function packBoneIndices(source: Numbers, target: Int32Array | Float32Array) {
	for (let word = 0; word < target.length; word++) {
		const at = word * 4;
		target[word] = source[at]! | ((source[at + 1] ?? 0) << 8) | ((source[at + 2] ?? 0) << 16) | ((source[at + 3] ?? 0) << 24);
	}
}

export interface WriteBinaryGeometryOptions {
	path: string;
	/** The record of a mesh, with an empty `_binaryInfo`; changed in place. */
	mesh: PlainRecord;
	geometry: PlainRecord;
	/** False: the file is there already, written for another mesh that shares the geometry. */
	write: boolean;
}

export async function writeBinaryGeometry({ path, mesh, geometry, write }: WriteBinaryGeometryOptions): Promise<void> {
	const getBytes = extractBinaryGeometry(mesh, geometry);
	if (write) {
		await files.write(path, getBytes());
	}
}

/** The arrays of a geometry file under the keys of a geometry's record, and the sub-meshes. Large arrays are views, not copies. */
export function readBinaryGeometry(mesh: PlainRecord, bytes: Uint8Array): PlainRecord {
	// Views need an offset that is a multiple of 4.
	const aligned = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
	const record: PlainRecord = {};
	const view = (descriptor: BinaryAttributeDescriptor, length: number) => {
		const available = Math.floor((aligned.byteLength - descriptor.offset) / 4);
		const start = aligned.byteOffset + descriptor.offset;
		const usable = Math.max(0, Math.min(length, available));
		return descriptor.dataType === 1 ? new Float32Array(aligned.buffer, start, usable) : new Int32Array(aligned.buffer, start, usable);
	};
	for (const { key, descriptor: name } of attributes) {
		const descriptor: BinaryAttributeDescriptor | undefined = mesh._binaryInfo?.[name];
		if (descriptor) {
			const values = view(descriptor, descriptor.count);
			if (values.length < descriptor.count) {
				throw new Error(`its geometry file is too short for its ${key}`);
			}
			record[key] =
				key === "matricesIndices"
					? unpackBoneIndices(values)
					: key === "indices"
						? new Uint32Array(values.buffer, values.byteOffset, values.length)
						: values;
		}
	}
	const parts: BinaryAttributeDescriptor | undefined = mesh._binaryInfo?.subMeshesAttrDesc;
	if (parts) {
		// Meshes that share a file may claim more parts than the one that wrote it has.
		const values = view(parts, parts.count * subMeshValues.length);
		const count = Math.floor(values.length / subMeshValues.length);
		record.subMeshes = Array.from({ length: count }, (_, index) =>
			Object.fromEntries(subMeshValues.map((name, place) => [name, values[index * subMeshValues.length + place]])),
		);
	}
	return record;
}

function unpackBoneIndices(words: Numbers): Float32Array {
	const bones = new Float32Array(words.length * 4);
	for (let at = 0; at < bones.length; at++) {
		bones[at] = (words[at >> 2]! >>> ((at & 3) * 8)) & 255;
	}
	return bones;
}

/** In the order of the file, which is not that of geometries. */
const morphArrays = ["positions", "normals", "tangents", "uvs", "uv2s"] as const;

/** Moves the arrays of a morph target out of its record, which keeps their places. */
export function extractBinaryMorphTarget(record: PlainRecord, arrays: PlainRecord = record): () => Uint8Array<ArrayBuffer> {
	const sources: Numbers[] = [];
	let count = 0;
	for (const key of morphArrays) {
		const source: Numbers | null | undefined = arrays[key];
		if (source) {
			record[`${key}Offset`] = count * 4;
			record[`${key}Count`] = source.length;
			sources.push(source);
			count += source.length;
			record[key] = null;
		}
	}
	return () => {
		const values = new Float32Array(count);
		let start = 0;
		for (const source of sources) {
			values.set(source, start);
			start += source.length;
		}
		return new Uint8Array(values.buffer);
	};
}

export async function writeBinaryMorphTarget(path: string, morphTarget: PlainRecord): Promise<void> {
	await files.write(path, extractBinaryMorphTarget(morphTarget)());
}

/** Puts views over the file's bytes back in place of the arrays. */
export function readBinaryMorphTarget(record: PlainRecord, bytes: Uint8Array): void {
	const aligned = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
	for (const key of morphArrays) {
		const count: number = record[`${key}Count`] ?? 0;
		if (count > 0) {
			record[key] = new Float32Array(aligned.buffer, aligned.byteOffset + record[`${key}Offset`], count);
		}
	}
}
