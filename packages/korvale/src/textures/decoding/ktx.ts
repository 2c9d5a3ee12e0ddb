/**
 * Reads the heads of two containers for compressed textures, without unpacking any pixels. One
 * reader lists the mipmaps of its file, the other gives just size and row order and leaves the
 * rest packed. Both check the mark and the least length before they read a field. The mipmaps are
 * views into the given bytes, not copies, so those must stay unchanged while the mipmaps are in
 * use.
 */
export interface CompressedImage {
	glFormat: number;
	mipmaps: { width: number; height: number; data: Uint8Array }[];
}

const ktxMark = [0xab, 0x4b, 0x54, 0x58, 0x20, 0x31, 0x31, 0xbb];
const ktx2Mark = [0xab, 0x4b, 0x54, 0x58, 0x20, 0x32, 0x30, 0xbb];

function startsWith(bytes: Uint8Array, mark: number[]): boolean {
	return mark.every((value, index) => bytes[index] === value);
}

export function readKtx(bytes: Uint8Array): CompressedImage {
	if (!startsWith(bytes, ktxMark) || bytes.length < 64) {
		throw new Error("it is not a compressed image in the expected format");
	}
	const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
	// The file holds this number in its writer's byte order. If it doesn't come out right as
	// little-endian, all fields are read as big-endian.
	const isLittleEndian = view.getUint32(12, true) === 0x04030201;
	const read = (offset: number) => view.getUint32(offset, isLittleEndian);
	const [glType, glFormat, width, height, mipmapCount, keyValueLength] = [16, 28, 36, 40, 56, 60].map(read) as [
		number,
		number,
		number,
		number,
		number,
		number,
	];
	if (glType !== 0) {
		throw new Error("its image is not compressed");
	}
	const mipmaps: CompressedImage["mipmaps"] = [];
	let offset = 64 + keyValueLength;
	// A count of 0 still means one image.
	for (let level = 0; level < Math.max(1, mipmapCount); level++) {
		const length = read(offset);
		if (offset + 4 + length > bytes.length) {
			throw new Error("it is cut off");
		}
		mipmaps.push({
			width: Math.max(1, width >> level),
			height: Math.max(1, height >> level),
			data: bytes.subarray(offset + 4, offset + 4 + length),
		});
		// Each level is padded to whole groups of four bytes: 10 bytes of data move the offset by
		// 4 + 12 = 16.
		offset += 4 + Math.ceil(length / 4) * 4;
	}
	return { glFormat, mipmaps };
}

/** What a ".ktx2" file tells without being unpacked. Its first row is the highest unless it says otherwise. */
export function readKtx2Head(bytes: Uint8Array): { width: number; height: number; isFlipped: boolean } {
	if (!startsWith(bytes, ktx2Mark) || bytes.length < 80) {
		throw new Error("it is not a compressed image in the expected format");
	}
	const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
	const notes = view.getUint32(56, true);
	const text = new TextDecoder("latin1").decode(bytes.subarray(notes, notes + view.getUint32(60, true)));
	return { width: view.getUint32(20, true), height: view.getUint32(24, true), isFlipped: text.includes("KTXorientation\0ru") };
}
