/** In pieces, because a function call can't have a million arguments. */
export function toBase64(data: ArrayBuffer | ArrayBufferView): string {
	const bytes = ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : new Uint8Array(data);
	const parts: string[] = [];
	for (let start = 0; start < bytes.length; start += 0x8000) {
		parts.push(String.fromCharCode(...bytes.subarray(start, start + 0x8000)));
	}
	return btoa(parts.join(""));
}

/** Takes plain Base64 text or a whole data URL. */
export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
	const binary = atob(text.startsWith("data:") ? text.slice(text.indexOf(",") + 1) : text);
	const bytes = new Uint8Array(binary.length);
	for (let index = 0; index < binary.length; index++) {
		bytes[index] = binary.charCodeAt(index);
	}
	return bytes;
}
