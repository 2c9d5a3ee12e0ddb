/*
 * Downloads each URL it is sent and posts back the content or the reason for the failure, so a
 * failed download gets a reply too.
 */
import { parentPort } from "node:worker_threads";
import type { DownloadReply, DownloadRequest } from "../../tools/download.ts";
import { reasonOf } from "../../tools/reason.ts";
import { downloadFile } from "../../tools/workers/download-file.ts";

parentPort?.on("message", async ({ url }: DownloadRequest) => {
	const reply: DownloadReply = await downloadFile(url).then(
		(content) => ({ content }),
		(error) => ({ error: reasonOf(error) }),
	);
	parentPort!.postMessage(reply);
});
