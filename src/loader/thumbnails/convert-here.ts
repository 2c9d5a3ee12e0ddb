import assimpjs from "assimpjs";
import wasm from "assimpjs/dist/assimpjs.wasm?url";
import { basename } from "desktop-shell/paths";
import { LoadFile } from "korvale";
import { convertModel } from "../model-converter/convert.ts";
import type { ConvertedModel } from "../model-converter/model.ts";

/** Converts a model in the current worker: a thumbnail worker has nothing else to do, and can be terminated at any moment. */
export async function convertHere(path: string): Promise<ConvertedModel[]> {
	const [assimp, file] = await Promise.all([assimpjs({ locateFile: () => wasm }), LoadFile(path)]);
	return convertModel(assimp, basename(path), new Uint8Array(file));
}
