import assimpjs from "assimpjs";
import wasm from "assimpjs/dist/assimpjs.wasm?url";
import type { FileChunks } from "korvale";
import { convertModel } from "../../tools/model-converter/convert.ts";
import type { ConvertedModel } from "../../tools/model-converter/model.ts";

/** Converts a model in the worker that asks: it has nothing else to do, and can be ended at any moment. */
export async function convertHere(fileName: string, data: ArrayBuffer | FileChunks): Promise<ConvertedModel[]> {
	const assimp = await assimpjs({ locateFile: () => wasm });
	const pieces: BlobPart[] = [];
	for await (const piece of data instanceof ArrayBuffer ? [data] : data) {
		pieces.push(piece);
	}
	return convertModel(assimp, fileName, new Uint8Array(await new Blob(pieces).arrayBuffer()));
}
