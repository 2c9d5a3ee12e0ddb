/*
 * Converts a single model file and replies with its models, or with a refusal that says why
 * loading, reading or converting failed.
 */
import { basename } from "node:path";
import { parentPort } from "node:worker_threads";
import assimpjs from "assimpjs";
import { readBytes } from "desktop-shell/worker";
import { convertModel } from "../../tools/model-converter/convert.ts";
import type { ModelConverterReply, ModelConverterRequest } from "../../tools/model-converter/request.ts";

// Reads and converts one file, and ends.

parentPort!.once("message", async ({ path }: ModelConverterRequest) => {
	// With `once`, the listener is gone by now, so the port no longer keeps the thread alive.
	let reply: ModelConverterReply;
	try {
		const [assimp, file] = await Promise.all([assimpjs(), readBytes(path)]);
		reply = { models: convertModel(assimp, basename(path), file) };
	} catch (error) {
		reply = { refusal: error instanceof Error ? error.message : String(error) };
	}
	parentPort!.postMessage(reply);
});
