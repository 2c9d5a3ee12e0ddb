/**
 * Unpacks a zip archive held in memory into a map from names to contents. It finds the directory
 * from the archive's end, then follows its entries to the data.
 */
const endOfDirectory = 0x06054b50;

async function inflate(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array<ArrayBuffer>> {
	const stream = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("deflate-raw"));
	return new Uint8Array(await new Response(stream).arrayBuffer());
}

/** The files of a small archive, by their names in it. */
export async function unzip(bytes: Uint8Array<ArrayBuffer>): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
	const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
	// The end record has at least 22 bytes, but a comment may follow it, so the search goes
	// backwards.
	let end = bytes.length - 22;
	while (end >= 0 && data.getUint32(end, true) !== endOfDirectory) {
		end--;
	}
	if (end < 0) {
		throw new Error("it is damaged, or cut off");
	}
	const files = new Map<string, Uint8Array<ArrayBuffer>>();
	let at = data.getUint32(end + 16, true);
	for (let left = data.getUint16(end + 10, true); left > 0; left--) {
		const method = data.getUint16(at + 10, true);
		const size = data.getUint32(at + 20, true);
		const nameLength = data.getUint16(at + 28, true);
		const start = data.getUint32(at + 42, true);
		const name = new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + nameLength));
		// The local header has name and extra lengths of its own, which can differ from those in
		// the directory.
		const content = start + 30 + data.getUint16(start + 26, true) + data.getUint16(start + 28, true);
		const packed = bytes.subarray(content, content + size);
		// Stored files stay views of the archive's memory; others are inflated into new memory.
		files.set(name, method === 0 ? packed : await inflate(packed));
		at += 46 + nameLength + data.getUint16(at + 30, true) + data.getUint16(at + 32, true);
	}
	return files;
}
