import { parentPort } from "node:worker_threads";
import { changeText, readText } from "desktop-shell/worker";
import type { MovedPath } from "./replace-paths.ts";
import { type RewriteRequest, rewriteFiles } from "./rewrite-files.ts";

// Rewrites the paths of moved assets in its share of a project's files.

let moves: MovedPath[] = [];

parentPort?.on("message", async (request: RewriteRequest & { isSameMoves?: boolean }) => {
	// Ten thousand of them take a while to prepare.
	moves = request.isSameMoves ? moves : request.moves;
	parentPort!.postMessage(await rewriteFiles({ ...request, moves }, { readText, changeText }));
});
