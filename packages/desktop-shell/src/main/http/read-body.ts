import type { IncomingMessage } from "node:http";

export class TooLarge extends Error {}

/** The whole body; stops reading at the first byte over the limit. */
export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer> {
	if (Number(request.headers["content-length"] ?? 0) > limit) {
		throw new TooLarge("Request body is too large.");
	}
	const chunks: Buffer[] = [];
	let size = 0;
	for await (const chunk of request) {
		size += chunk.length;
		if (size > limit) {
			throw new TooLarge("Request body is too large.");
		}
		chunks.push(chunk);
	}
	return Buffer.concat(chunks);
}
