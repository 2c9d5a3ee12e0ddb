import type { IncomingMessage } from "node:http";

export class TooLarge extends Error {}

/** Reads to the end, but drops the body if it is over the limit. */
export async function readBodyToTheEnd(request: IncomingMessage, limit: number): Promise<Buffer> {
	let chunks: Buffer[] = [];
	let size = 0;
	for await (const chunk of request) {
		size += chunk.length;
		if (size <= limit) {
			chunks.push(chunk);
		} else {
			chunks = [];
		}
	}
	if (size > limit) {
		throw new TooLarge("Request body is too large.");
	}
	return Buffer.concat(chunks);
}

/** The whole body. Stops reading as soon as it is over the limit. */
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
