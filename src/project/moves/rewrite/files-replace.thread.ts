import { parentPort } from "node:worker_threads";
import { changeText, readText } from "desktop-shell/worker";
import type { MovedPath } from "./replace-paths.ts";
import { type RewriteRequest, rewriteFiles } from "./rewrite-files.ts";

// Replaces the paths of moved assets in some of a project's files.

let moves: MovedPath[] = [];

parentPort?.on("message", async (request: RewriteRequest & { isSameMoves?: boolean }) => {
	// Keep the same list for further requests, since preparing ten thousand moves takes a while.
	moves = request.isSameMoves ? moves : request.moves;
	parentPort!.postMessage(await rewriteFiles({ ...request, moves }, { readText, changeText }));
});
