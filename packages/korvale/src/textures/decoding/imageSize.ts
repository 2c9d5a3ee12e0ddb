/** Width and height from the first bytes of a png, jpg, gif, bmp or webp file; null for others. */
export function readImageSize(bytes: Uint8Array): { width: number; height: number } | null {
	const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
	const starts = (...expected: number[]) => expected.every((value, index) => bytes[index] === value);
	try {
		if (starts(0x89, 0x50, 0x4e, 0x47)) {
			return { width: view.getUint32(16), height: view.getUint32(20) };
		}
		if (starts(0x47, 0x49, 0x46)) {
			return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
		}
		if (starts(0x42, 0x4d)) {
			return { width: view.getInt32(18, true), height: Math.abs(view.getInt32(22, true)) };
		}
		if (starts(0xff, 0xd8)) {
			return readJpegSize(view);
		}
		if (starts(0x52, 0x49, 0x46, 0x46)) {
			return readWebpSize(view);
		}
	} catch {
		// Cut off within its head.
	}
	return null;
}

function readJpegSize(view: DataView): { width: number; height: number } | null {
	let offset = 2;
	while (offset < view.byteLength) {
		const marker = view.getUint8(offset + 1);
		// The frame headers, without the three markers among them that mean something else.
		if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
			return { width: view.getUint16(offset + 7), height: view.getUint16(offset + 5) };
		}
		offset += 2 + view.getUint16(offset + 2);
	}
	return null;
}

function readWebpSize(view: DataView): { width: number; height: number } | null {
	const read24 = (offset: number) => view.getUint16(offset, true) | (view.getUint8(offset + 2) << 16);
	switch (view.getUint32(12)) {
		case 0x56503820: // "VP8 "
			return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
		case 0x5650384c: {
			// "VP8L": both sizes in 14 bits each
			const bits = view.getUint32(21, true);
			return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
		}
		case 0x56503858: // "VP8X"
			return { width: read24(24) + 1, height: read24(27) + 1 };
		default:
			return null;
	}
}
