import { parentPort } from "node:worker_threads";
import { changeText, readText } from "desktop-shell/worker";
import { type RewriteRequest, rewriteFiles } from "../../tools/assets/rewrite-files.ts";

// Rewrites the paths of moved assets in its share of a project's files.

parentPort?.on("message", async (request: RewriteRequest) => {
	parentPort!.postMessage(await rewriteFiles(request, { readText, changeText }));
});
