import dracoWasm from "draco3dgltf/draco_decoder_gltf.wasm?url";
import dracoScript from "draco3dgltf/draco_decoder_gltf_nodejs.js?url";
import { DracoDecoder } from "korvale-loaders";

let isConfigured = false;

/** Tells the engine where the decoders of compressed geometry are. The engine itself has those of ".ktx2" textures. */
export function configureDecoders(): void {
	if (!isConfigured) {
		isConfigured = true;
		DracoDecoder.configure({ script: dracoScript, wasm: dracoWasm });
	}
}
