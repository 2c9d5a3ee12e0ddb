const utf8 = new TextDecoder("utf-8", { fatal: true });

/** Text is UTF-8. If it can't be, it has the other encoding, if one is given. */
export function decodeText(bytes: Uint8Array, otherEncoding?: string): string {
	try {
		return utf8.decode(bytes);
	} catch {
		return new TextDecoder(otherEncoding).decode(bytes);
	}
}
