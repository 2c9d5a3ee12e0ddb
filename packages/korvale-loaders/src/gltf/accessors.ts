/*
 * Turns the index of an accessor into a typed array. `readRaw` does the work: it takes numbers
 * that were unpacked beforehand, or else reads a buffer view or makes zeros, and then lays sparse
 * changes over them. `readFloats` and `readIndices` convert its result to one fixed type. What
 * they return may share memory with the file's bytes or the unpacked numbers, so copy it before
 * writing to it.
 */
import { entry, own } from "./checks.ts";
import type { GltfAccessor, GltfJson } from "./gltfTypes.ts";

type Components = Int8Array | Uint8Array | Int16Array | Uint16Array | Uint32Array | Float32Array;

/**
 * `highest` is the stored number that stands for 1 when whole numbers mean fractions.
 */
interface ComponentType {
	type: { new (buffer: ArrayBufferLike, offset: number, length: number): Components; readonly BYTES_PER_ELEMENT: number };
	highest: number;
}

const componentTypes: Record<number, ComponentType> = {
	5120: { type: Int8Array, highest: 127 },
	5121: { type: Uint8Array, highest: 255 },
	5122: { type: Int16Array, highest: 32767 },
	5123: { type: Uint16Array, highest: 65535 },
	5125: { type: Uint32Array, highest: 4294967295 },
	5126: { type: Float32Array, highest: 1 },
};

const itemSizes: Record<string, number> = { SCALAR: 1, VEC2: 2, VEC3: 3, VEC4: 4, MAT2: 4, MAT3: 9, MAT4: 16 };

/** In bytes. Zeros needn't stand in a file, and so many are believed of any. */
const fewZeros = 2 ** 20;

/** Numbers out of the file's bytes. Floats that lie in one piece are not copied. */
export class AccessorReader {
	constructor(
		private readonly _json: GltfJson,
		private readonly _views: Uint8Array[],
		private readonly _unpacked: ReadonlyMap<number, Float32Array | Uint32Array>,
	) {}

	/**
	 * Every size is worked out from these values, so unknown types and negative or broken counts
	 * stop here. A count of 0 is accepted.
	 */
	private _open(index: number) {
		const accessor = entry(this._json.accessors, index, "accessor");
		const components = own(componentTypes, accessor.componentType);
		const size = own(itemSizes, accessor.type);
		if (!components || !size || !Number.isInteger(accessor.count) || accessor.count < 0) {
			throw new Error(`it is damaged: accessor ${index} describes numbers of an unknown kind`);
		}
		return { accessor, components, size };
	}

	getCount(index: number): number {
		return this._open(index).accessor.count;
	}

	getItemSize(index: number): number {
		return this._open(index).size;
	}

	/** As stored, one item after the other. */
	readRaw(index: number): Components {
		// Unpacked numbers win over whatever the accessor says about a buffer view, and the
		// accessor isn't checked for them here.
		const unpacked = this._unpacked.get(index);
		if (unpacked) {
			return unpacked;
		}
		const { accessor, components, size } = this._open(index);
		const { bufferView, byteOffset, componentType, count, sparse } = accessor;
		const values =
			bufferView === undefined
				? this._makeZeros(index, components, count * size)
				: this._readView(index, bufferView, byteOffset ?? 0, componentType, count, size);
		// Without the copy, the changes could be written into the file's own bytes, which other
		// accessors may read too.
		return sparse ? this._replaceSome(index, values.slice(), accessor, size) : values;
	}

	/** Shapes of a mesh leave out what they don't change. The file then holds as many numbers for the mesh itself. */
	private _makeZeros(index: number, { type }: ComponentType, length: number): Components {
		// For example, 100,000 items of three floats need 1,200,000 bytes. That is above the
		// 1,048,576 of `fewZeros`, so the file must hold at least as much.
		const held = [...this._views, ...this._unpacked.values()].reduce((sum, { byteLength }) => sum + byteLength, 0);
		const size = length * type.BYTES_PER_ELEMENT;
		if (size > Math.max(held, fewZeros)) {
			throw new Error(`it is damaged: accessor ${index} claims more numbers than the file can hold`);
		}
		return new type(new ArrayBuffer(size), 0, length);
	}

	/**
	 * The type and count are passed in rather than taken from the accessor, because sparse changes
	 * bring their own. The last item needs only its own bytes, not a whole stride: three items of
	 * 12 bytes with a stride of 16 take 16 * 2 + 12 = 44.
	 */
	private _readView(index: number, bufferView: number, byteOffset: number, componentType: number, count: number, size: number): Components {
		const bytes = entry(this._views, bufferView, "buffer view");
		const components = own(componentTypes, componentType);
		if (!components) {
			throw new Error(`it is damaged: accessor ${index} describes numbers of an unknown kind`);
		}
		const itemBytes = bytesOf(componentType) * size;
		const stride = this._json.bufferViews![bufferView]!.byteStride ?? itemBytes; // the view's bytes were found
		// Items that lie over each other would make any number of them out of a few bytes.
		if (count > 0 && byteOffset + Math.max(stride, itemBytes) * (count - 1) + itemBytes > bytes.length) {
			throw new Error(`it is damaged: accessor ${index} reaches past the end of its data`);
		}
		const start = bytes.byteOffset + byteOffset;
		// A typed array must start at a multiple of its component's size, counted from the start
		// of the whole buffer, or its constructor throws. Floats at byte 6 (6 % 4 = 2) are
		// therefore copied, as are items with gaps between them.
		if (stride === itemBytes && start % bytesOf(componentType) === 0) {
			return new components.type(bytes.buffer, start, count * size);
		}
		const packed = new Uint8Array(count * itemBytes);
		for (let item = 0; item < count; item++) {
			// Counted within the view, unlike `start`, since `subarray` adds the view's own
			// offset.
			const from = byteOffset + item * stride;
			packed.set(bytes.subarray(from, from + itemBytes), item * itemBytes);
		}
		return new components.type(packed.buffer, 0, count * size);
	}

	private _replaceSome(index: number, values: Components, { componentType, sparse, count }: GltfAccessor, size: number): Components {
		const { indices, values: changed, count: changes } = sparse!; // asked for only with one
		const changedIndices = this._readView(index, indices.bufferView, indices.byteOffset ?? 0, indices.componentType, changes, 1);
		const replacements = this._readView(index, changed.bufferView, changed.byteOffset ?? 0, componentType, changes, size);
		for (let change = 0; change < changes; change++) {
			// Items count from 0, so an index equal to `count` is already one too far.
			if (changedIndices[change]! >= count) {
				throw new Error(`it is damaged: accessor ${index} changes an item that it doesn't hold`);
			}
			// Indices count items, not numbers: with three numbers each, item 5 fills places 15 to
			// 17.
			values.set(replacements.subarray(change * size, (change + 1) * size), changedIndices[change]! * size);
		}
		return values;
	}

	/** Whole numbers that stand for fractions become those. */
	readFloats(index: number): Float32Array {
		const { accessor, components } = this._open(index);
		const raw = this.readRaw(index);
		// Unpacked ones are floats, which still hold whole numbers.
		const isFraction = accessor.normalized && accessor.componentType !== 5126;
		if (raw instanceof Float32Array && !isFraction) {
			return raw;
		}
		// A copy even if the numbers are floats already. Dividing unpacked ones in place would
		// divide them again at the next read.
		const floats = Float32Array.from(raw);
		if (isFraction) {
			for (let at = 0; at < floats.length; at++) {
				// Signed types reach one further below zero than above: a byte of -128 gives
				// -1.008, which becomes -1, while 127 gives exactly 1.
				floats[at] = Math.max(-1, floats[at]! / components.highest);
			}
		}
		return floats;
	}

	readIndices(index: number): Uint32Array {
		const raw = this.readRaw(index);
		return raw instanceof Uint32Array ? raw : Uint32Array.from(raw);
	}
}

/**
 * Unknown types would count as 4 bytes, so look them up in `componentTypes` first.
 */
function bytesOf(componentType: number): number {
	return componentType === 5120 || componentType === 5121 ? 1 : componentType === 5122 || componentType === 5123 ? 2 : 4;
}
