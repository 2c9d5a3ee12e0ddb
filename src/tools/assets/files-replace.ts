import { workers } from "desktop-shell/page";
import type { MovedPath } from "./replace-paths.ts";

export interface FilesReplaceRequest {
	entries: MovedPath[];
	/** Absolute paths. */
	allFiles: string[];
}

/** The files that could not be rewritten. */
export type FilesReplaceReply = { path: string; message: string }[];

/** Runs one request in a background worker of its own. A worker that ends without an answer has rewritten nothing for sure. */
export function replacePathsInFiles(request: FilesReplaceRequest): Promise<FilesReplaceReply> {
	return new Promise((resolve) => {
		const worker = workers.start("files-replace");
		const finish = (reply: FilesReplaceReply) => {
			worker.terminate();
			resolve(reply);
		};
		worker.onmessage = ({ data }) => finish(data as FilesReplaceReply); // the worker's one answer
		worker.onerror = ({ message }) => finish(request.allFiles.map((path) => ({ path, message })));
		worker.postMessage(request);
	});
}
