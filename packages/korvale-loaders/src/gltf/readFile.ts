/*
 * Splits a file into its JSON and its binary part and refuses versions other than 2. Text, and
 * bytes without the binary header, are parsed as JSON alone.
 */
import type { GltfJson } from "./gltfTypes.ts";

const jsonChunk = 0x4e4f534a;
const binaryChunk = 0x004e4942;

/** Takes a ".gltf" text or a ".glb" file apart, whichever the bytes are. */
export function readGltfFile(data: ArrayBuffer | string): { json: GltfJson; binary: Uint8Array | null } {
	if (typeof data === "string") {
		return { json: parseJson(data), binary: null };
	}
	const view = new DataView(data);
	// The length is tested first, since reading past the end would throw. 20 bytes are the header
	// of 12 and one chunk header of 8.
	if (data.byteLength < 20 || view.getUint32(0, true) !== 0x46546c67) {
		return { json: parseJson(new TextDecoder().decode(data)), binary: null };
	}
	// Others have no chunks.
	checkVersion(view.getUint32(4, true));
	let json: GltfJson | null = null;
	let binary: Uint8Array | null = null;
	for (let offset = 12; offset + 8 <= data.byteLength; ) {
		const length = view.getUint32(offset, true);
		const type = view.getUint32(offset + 4, true);
		if (offset + 8 + length > data.byteLength) {
			throw new Error("the file is cut off");
		}
		// A view, not a copy: the binary part keeps the whole file in memory.
		const chunk = new Uint8Array(data, offset + 8, length);
		if (type === jsonChunk) {
			// The first chunk of each kind counts; unknown kinds are skipped.
			json ??= parseJson(new TextDecoder().decode(chunk));
		} else if (type === binaryChunk) {
			binary ??= chunk;
		}
		// A chunk of 100 bytes at 12 puts the next at 120.
		offset += 8 + length;
	}
	if (!json) {
		throw new Error("the file has no JSON part");
	}
	return { json, binary };
}

function parseJson(text: string): GltfJson {
	let json: GltfJson;
	try {
		json = JSON.parse(text);
	} catch (error) {
		throw new Error(text === "" ? "the file is empty" : "its JSON part is invalid", { cause: error });
	}
	// JSON may be a bare null, hence the first question mark.
	checkVersion(json?.asset?.version);
	return json;
}

/** Old files write it as a number. */
function checkVersion(version: string | number | undefined): void {
	if (!version) {
		throw new Error("it is not a glTF file");
	}
	// Both 2 and "2.0" pass.
	if (Number.parseInt(`${version}`, 10) !== 2) {
		throw new Error(`version ${version} of the format can't be read, only version 2`);
	}
}
