/*
 * Answers a message that holds a path with two replies, first the models and then their images, or
 * with a refusal when loading, reading or converting throws.
 */
import { basename } from "node:path";
import { parentPort } from "node:worker_threads";
import assimpjs from "assimpjs";
import { postLarge, readBytes } from "desktop-shell/worker";
import { reasonOf } from "../../tools/reason.ts";
import { convertModel } from "./convert.ts";
import type { ModelConverterReply, ModelConverterRequest } from "./request.ts";

// Reads and converts one file. The page then ends the thread.

parentPort!.on("message", async ({ path }: ModelConverterRequest) => {
	const reply = (part: ModelConverterReply) => postLarge(part);
	try {
		const [assimp, file] = await Promise.all([assimpjs(), readBytes(path)]);
		const models = convertModel(assimp, basename(path), file);
		// The images are left out here and follow in the same order as the models.
		reply({ models: models.map(({ images: _, ...model }) => model) });
		reply({ images: models.map(({ images }) => images) });
	} catch (error) {
		reply({ refusal: reasonOf(error) });
	}
});
