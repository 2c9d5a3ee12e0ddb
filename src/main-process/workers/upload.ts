/*
 * Uploads one project and posts news on the way: progress, changes of step, and at last a message
 * with `end`.
 */
import { parentPort } from "node:worker_threads";
import { readBytes } from "desktop-shell/worker";
import { type UploadNews, type UploadRequest, uploadProject } from "../../tools/workers/upload.ts";

// The credentials of a project's storage never leave this thread.

parentPort?.once("message", async (request: UploadRequest) => {
	const tell = (news: UploadNews) => parentPort!.postMessage(news);
	try {
		await uploadProject(request, readBytes, {
			onProgress: (progress) => tell({ progress }),
			onStepChanged: (_, details) => tell(details),
		});
		// The last message in either case; only the one after a failure has an `error`.
		tell({ end: true });
	} catch (error) {
		tell({ end: true, error: error instanceof Error ? error.message : String(error) });
	}
});
