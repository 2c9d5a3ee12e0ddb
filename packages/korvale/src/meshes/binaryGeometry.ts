// Files of vertex data: arrays of 32-bit numbers back to back, without a header. The mesh's record says where each one
// lies. Only offset and count are to be trusted: the strides in old records are wrong for some kinds.

import type { PlainRecord } from "../misc/plainRecord.ts";
import { VertexData } from "./vertexData.ts";

interface ArrayDescriptor {
	count: number;
	offset: number;
}

const floatArrays = [
	["positions", "positionsAttrDesc"],
	["normals", "normalsAttrDesc"],
	["uvs", "uvsAttrDesc"],
	["uvs2", "uvs2AttrDesc"],
	// So spelt in the files.
	["tangents", "tangetsAttrDesc"],
	["colors", "colorsAttrDesc"],
	["matricesWeights", "matricesWeightsAttrDesc"],
] as const;

/** How many of `count` numbers the file really holds from `offset` on. */
function clip(bytes: ArrayBuffer, offset: number, count: number): number {
	return Math.max(0, Math.min(count, Math.floor((bytes.byteLength - offset) / 4)));
}

function viewFloats(bytes: ArrayBuffer, descriptor: ArrayDescriptor | undefined): Float32Array | null {
	const count = descriptor ? clip(bytes, descriptor.offset, descriptor.count) : 0;
	return descriptor && count > 0 ? new Float32Array(bytes, descriptor.offset, count) : null;
}

/** The arrays are views of the file's bytes, not copies. */
export function readBinaryGeometry(bytes: ArrayBuffer, info: PlainRecord): VertexData {
	const data = new VertexData();
	for (const [field, key] of floatArrays) {
		data[field] = viewFloats(bytes, info[key]);
	}
	const bones: ArrayDescriptor | undefined = info.matricesIndicesAttrDesc;
	const boneWords = bones ? clip(bytes, bones.offset, bones.count) : 0;
	if (bones && boneWords > 0) {
		// Four bones a word, the first in the lowest byte: as bytes they stand in order.
		data.matricesIndices = Float32Array.from(new Uint8Array(bytes, bones.offset, boneWords * 4));
	}
	const indices: ArrayDescriptor | undefined = info.indicesAttrDesc;
	const indexCount = indices ? clip(bytes, indices.offset, indices.count) : 0;
	data.indices = indices && indexCount > 0 ? new Uint32Array(bytes, indices.offset, indexCount) : new Uint32Array(0);
	return data;
}

export function readBinarySubMeshes(bytes: ArrayBuffer, info: PlainRecord): PlainRecord[] {
	const descriptor: ArrayDescriptor | undefined = info.subMeshesAttrDesc;
	if (!descriptor) {
		return [];
	}
	const parts = Math.floor(clip(bytes, descriptor.offset, descriptor.count * 5) / 5);
	const numbers = new Int32Array(bytes, descriptor.offset, parts * 5);
	return Array.from({ length: parts }, (_, part) => {
		const [materialIndex, verticesStart, verticesCount, indexStart, indexCount] = numbers.subarray(part * 5, part * 5 + 5);
		return { materialIndex, verticesStart, verticesCount, indexStart, indexCount };
	});
}
