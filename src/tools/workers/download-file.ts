/** Whatever takes longer, or is larger, is no picture. */
const usualLimits = { longestWait: 30_000, largestFile: 64 * 1024 * 1024 };

/** A file from the web, in a thread of the main process: pages may only ask servers that expect them. */
export async function downloadFile(url: string, { longestWait, largestFile } = usualLimits): Promise<Uint8Array<ArrayBuffer>> {
	if (!/^https?:$/.test(new URL(url).protocol)) {
		throw new Error("Only http and https addresses are loaded.");
	}
	const response = await fetch(url, { signal: AbortSignal.timeout(longestWait) });
	if (!response.ok || !response.body) {
		throw new Error(`The server answered ${response.status} ${response.statusText}`.trim());
	}
	const pieces: Uint8Array<ArrayBuffer>[] = [];
	let size = 0;
	for await (const piece of response.body as unknown as AsyncIterable<Uint8Array<ArrayBuffer>>) {
		size += piece.length;
		if (size > largestFile) {
			throw new Error(`The file has more than ${largestFile / 1024 / 1024} MB.`);
		}
		pieces.push(piece);
	}
	return new Uint8Array(await new Blob(pieces).arrayBuffer());
}
