/*
 * Hands the upload of a project's game to a worker and turns the messages of this worker into
 * callbacks and one promise. Updates with `progress` or `message` are passed on, and the last
 * update settles the promise. A second promise rejects on cancellation and races with the first,
 * and the worker is terminated whichever of them wins.
 */
import type { S3Options, UploadOptions, WorkerMethods } from "korvale-editor-cli";
import type { UploadProgress, UploadRequest } from "./upload-project.ts";

/** In a worker: pages may not send files to other servers. Rejects when the user stops it. */
export async function uploadGame(
	projectFolder: string,
	{ cancellationToken, onProgress, onStepChanged, region, endpoint, accessKeyId, secretAccessKey, rootKey, acl }: S3Options,
	loadWorker: WorkerMethods["loadWorker"],
): Promise<void> {
	// The listener below hears only an abort that is still to come, so an earlier one has to be
	// noticed here.
	cancellationToken?.check();
	const worker = loadWorker("workers/upload");
	const ended = new Promise<void>((resolve, reject) => {
		worker.onerror = reject;
		worker.onmessage = ({ data }) => {
			const update = data as UploadProgress; // that is all this worker sends
			if ("progress" in update) {
				onProgress?.(update.progress);
			} else if ("message" in update) {
				onStepChanged?.("upload", update);
			} else if (update.error) {
				reject(new Error(update.error));
			} else {
				resolve();
			}
		};
	});
	const storage: UploadOptions = { region, endpoint, accessKeyId, secretAccessKey, rootKey, acl };
	worker.postMessage({ projectFolder, storage } satisfies UploadRequest);
	// This never resolves. Without a token it stays pending, and the worker alone decides the
	// race.
	const stopped = new Promise<never>((_, reject) => {
		cancellationToken?.signal.addEventListener("abort", ({ target }) => reject((target as AbortSignal).reason));
	});
	try {
		await Promise.race([ended, stopped]);
	} finally {
		worker.terminate();
	}
}
