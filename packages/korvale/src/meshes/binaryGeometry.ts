// Files of vertex data: arrays of 32-bit numbers (little-endian), one after another, without a header. The accompanying record
// describes their positions. Only offset and count are reliable, because old records have wrong strides for some kinds.

import type { PlainRecord } from "../misc/plainRecord.ts";

/** The position of an array in its file. */
export interface BinaryAttributeDescriptor {
	/** Number of elements. For sub-meshes, the number of sub-meshes. */
	count: number;
	/** Ignored when reading: bone weights and tangents always have 4 numbers per vertex. */
	stride: number;
	/** In bytes. */
	offset: number;
	/** 1: floats, 0: integers. */
	dataType: 0 | 1;
}

export interface BinaryAttribute {
	/** The key in the geometry's record, and null in the mesh's. */
	key: string;
	descriptor: string;
	stride: number;
	isInteger?: boolean;
	/** Key in the mesh's record that is true if there is such an array. */
	flag?: string;
	/** Lies behind all that older versions can read, and is described under a key of its own: those would refuse the mesh. */
	isFurther?: boolean;
}

/** In the order of the file. */
export const binaryAttributes: readonly BinaryAttribute[] = [
	{ key: "positions", descriptor: "positionsAttrDesc", stride: 3 },
	{ key: "normals", descriptor: "normalsAttrDesc", stride: 3 },
	{ key: "uvs", descriptor: "uvsAttrDesc", stride: 2, flag: "hasUVs" },
	{ key: "uv2s", descriptor: "uvs2AttrDesc", stride: 2, flag: "hasUVs2" },
	{ key: "tangents", descriptor: "tangetsAttrDesc", stride: 3 }, // misspelt, but all files have it
	{ key: "colors", descriptor: "colorsAttrDesc", stride: 4 },
	{ key: "matricesIndices", descriptor: "matricesIndicesAttrDesc", stride: 1, isInteger: true, flag: "hasMatricesIndices" },
	{ key: "matricesWeights", descriptor: "matricesWeightsAttrDesc", stride: 2, flag: "hasMatricesWeights" },
	{ key: "indices", descriptor: "indicesAttrDesc", stride: 1, isInteger: true },
	{ key: "uv3s", descriptor: "uvs3AttrDesc", stride: 2, isFurther: true },
	{ key: "uv4s", descriptor: "uvs4AttrDesc", stride: 2, isFurther: true },
	{ key: "uv5s", descriptor: "uvs5AttrDesc", stride: 2, isFurther: true },
	{ key: "uv6s", descriptor: "uvs6AttrDesc", stride: 2, isFurther: true },
	{ key: "matricesIndicesExtra", descriptor: "matricesIndicesExtraAttrDesc", stride: 4, isFurther: true },
	{ key: "matricesWeightsExtra", descriptor: "matricesWeightsExtraAttrDesc", stride: 4, isFurther: true },
];

/** Keys of a mesh's record that describe its file. */
export const binaryInfoKeys = ["_binaryInfo", "_furtherBinaryInfo"] as const;

export const subMeshValues = ["materialIndex", "verticesStart", "verticesCount", "indexStart", "indexCount"] as const;

/** In the order of the file, which is not that of geometries. */
export const binaryMorphArrays = ["positions", "normals", "tangents", "uvs", "uv2s"] as const;

type View<T> = new (buffer: ArrayBufferLike, start: number, length: number) => T;

/** Returns views of the file, not copies. */
class ArrayFile {
	private readonly _bytes: Uint8Array;

	constructor(bytes: ArrayBuffer | Uint8Array) {
		const all = bytes instanceof Uint8Array ? bytes : new Uint8Array(bytes);
		// The offset of a view must be a multiple of 4.
		this._bytes = all.byteOffset % 4 === 0 ? all : all.slice();
	}

	/** The number of values after `offset`. */
	available(offset: number): number {
		return Math.max(0, Math.floor((this._bytes.byteLength - offset) / 4));
	}

	/** An incomplete file must not become a mesh with fewer vertices. */
	view<T>(Type: View<T>, offset: number, count: number, key: string): T {
		if (count > this.available(offset)) {
			throw new Error(`its geometry file is too short for its ${key}`);
		}
		return new Type(this._bytes.buffer, this._bytes.byteOffset + offset, count);
	}
}

/** Returns the arrays with the keys of a geometry's record, and the sub-meshes. `info` has all that the mesh's record says of its file. */
export function ReadBinaryGeometry(bytes: ArrayBuffer | Uint8Array, info: PlainRecord): PlainRecord {
	const file = new ArrayFile(bytes);
	const record: PlainRecord = {};
	for (const { key, descriptor, isInteger } of binaryAttributes) {
		const { offset, count }: BinaryAttributeDescriptor = info[descriptor] ?? { offset: 0, count: 0 };
		if (count > 0) {
			record[key] = file.view<ArrayLike<number>>(isInteger ? Uint32Array : Float32Array, offset, count, key);
		}
	}
	if (record.matricesIndices) {
		// Each 32-bit number contains four bone indices, the first in the lowest byte. So their bytes are in the right order.
		const { buffer, byteOffset, byteLength }: Uint32Array = record.matricesIndices;
		record.matricesIndices = Float32Array.from(new Uint8Array(buffer, byteOffset, byteLength));
	}
	const parts: BinaryAttributeDescriptor | undefined = info.subMeshesAttrDesc;
	if (parts) {
		// Meshes that share a file may list more sub-meshes than the one that has written it.
		const size = subMeshValues.length;
		const count = Math.min(parts.count, Math.floor(file.available(parts.offset) / size));
		const values = file.view(Int32Array, parts.offset, count * size, "parts");
		record.subMeshes = Array.from({ length: count }, (_, index) =>
			Object.fromEntries(subMeshValues.map((name, position) => [name, values[index * size + position]])),
		);
	}
	return record;
}

/** Replaces the arrays in a morph target's record by views of the file. */
export function ReadBinaryMorphTarget(bytes: ArrayBuffer | Uint8Array, record: PlainRecord): void {
	const file = new ArrayFile(bytes);
	for (const key of binaryMorphArrays) {
		const count: number = record[`${key}Count`] ?? 0;
		if (count > 0) {
			record[key] = file.view(Float32Array, record[`${key}Offset`], count, key);
		}
	}
}
