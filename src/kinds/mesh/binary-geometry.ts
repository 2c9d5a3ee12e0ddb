import {
	type BinaryAttribute,
	type BinaryAttributeDescriptor,
	binaryAttributes,
	binaryMorphArrays,
	type PlainRecord,
	subMeshValues,
} from "korvale";

// Vertex data leaves the JSON for files of their own; the engine reads them. The record keeps where each array lies.

type Numbers = ArrayLike<number>;

/** Whether the file format can hold a geometry. Others stay in their mesh's JSON, so that nothing of them is lost. */
export function fitsBinaryGeometry(geometry: PlainRecord): boolean {
	const bones: number[] = geometry.matricesIndices ?? [];
	return bones.every((index) => index >= 0 && index <= 255);
}

/**
 * Moves the vertex arrays out of a mesh's record, which keeps their offsets under `_binaryInfo`. Returns a function that creates
 * the bytes. Meshes that share a geometry all get the same offsets, but only one writes the file.
 */
export function extractBinaryGeometry(mesh: PlainRecord, geometry: PlainRecord): () => Uint8Array<ArrayBuffer> {
	const parts: { source: Numbers; isInteger: boolean; isPacked: boolean; length: number }[] = [];
	let offset = 0;
	const add = (info: PlainRecord, descriptor: string, stride: number, count: number, part: (typeof parts)[number]) => {
		info[descriptor] = { count, stride, offset, dataType: part.isInteger ? 0 : 1 } satisfies BinaryAttributeDescriptor;
		parts.push(part);
		offset += part.length * 4;
	};
	const addArrays = (info: PlainRecord, attributes: readonly BinaryAttribute[]) => {
		for (const { key, descriptor, stride, isInteger = false, flag } of attributes) {
			const source: Numbers | null | undefined = geometry[key];
			if (!source) {
				continue;
			}
			const isPacked = key === "matricesIndices";
			const length = isPacked ? Math.ceil(source.length / 4) : source.length;
			add(info, descriptor, stride, length, { source, isInteger, isPacked, length });
			mesh[key] = null;
			if (flag) {
				mesh[flag] = true;
			}
		}
	};

	addArrays(
		mesh._binaryInfo,
		binaryAttributes.filter(({ isFurther }) => !isFurther),
	);
	const subMeshes: PlainRecord[] = mesh.subMeshes ?? [];
	if (subMeshes.length > 0) {
		const source = subMeshes.flatMap((part) => subMeshValues.map((name) => part[name]));
		add(mesh._binaryInfo, "subMeshesAttrDesc", 5, subMeshes.length, { source, isInteger: true, isPacked: false, length: source.length });
		mesh.subMeshes = null;
	}
	const further = binaryAttributes.filter(({ key, isFurther }) => isFurther && geometry[key]);
	if (further.length > 0) {
		mesh._furtherBinaryInfo = {};
		addArrays(mesh._furtherBinaryInfo, further);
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

/** Four bone indices in one 32-bit word, the first in the lowest byte. */
function packBoneIndices(source: Numbers, target: Int32Array | Float32Array) {
	for (let word = 0; word < target.length; word++) {
		const at = word * 4;
		target[word] = source[at]! | ((source[at + 1] ?? 0) << 8) | ((source[at + 2] ?? 0) << 16) | ((source[at + 3] ?? 0) << 24);
	}
}

/** Lets the record of a morph target say where its arrays are. Returns a function that creates the bytes with them. */
export function extractBinaryMorphTarget(record: PlainRecord, target: PlainRecord): () => Uint8Array<ArrayBuffer> {
	const sources: Numbers[] = [];
	let count = 0;
	for (const key of binaryMorphArrays) {
		const source: Numbers | null | undefined = target[key];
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
