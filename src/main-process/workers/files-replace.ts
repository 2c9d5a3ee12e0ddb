import { parentPort } from "node:worker_threads";
import { readText, writeText } from "desktop-shell/worker";
import type { FilesReplaceReply, FilesReplaceRequest } from "../../tools/assets/files-replace.ts";
import { replaceMovedPaths } from "../../tools/assets/replace-paths.ts";

// Rewrites the paths of moved assets in its share of a project's files, each as a whole or not at all.

async function rewrite(path: string, entries: FilesReplaceRequest["entries"]): Promise<void> {
	const text = await readText(path);
	const changed = replaceMovedPaths(text, entries);
	if (changed !== text) {
		await writeText(path, changed);
	}
}

parentPort?.on("message", async ({ entries, allFiles }: FilesReplaceRequest) => {
	const failures: FilesReplaceReply = [];
	await Promise.all(
		allFiles.map((path) =>
			rewrite(path, entries).catch((error: Error) => {
				failures.push({ path, message: error.message });
			}),
		),
	);
	parentPort!.postMessage(failures);
});
