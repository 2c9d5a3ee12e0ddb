import { executeSimpleWorker } from "./worker.ts";

export interface DownloadRequest {
	url: string;
}

export type DownloadReply = { content: Uint8Array } | { error: string };

/** A file from the web. Rejects with the reason: an address of another kind, an error page, too slow or too large. */
export async function download(url: string): Promise<Uint8Array> {
	const request: DownloadRequest = { url };
	const reply = await executeSimpleWorker<DownloadReply>("workers/download", request);
	if ("error" in reply) {
		throw new Error(reply.error);
	}
	return reply.content;
}
