// Decodes geometry that is compressed with Draco. The decoder is too large to be part of every game, so games that need it have
// to set its URLs.

import { LoadFile, LoadText } from "korvale";
import { entry } from "./checks.ts";
import type { GltfJson } from "./gltfTypes.ts";

interface DracoModule {
	Decoder: new () => DracoObject & {
		DecodeBufferToMesh(buffer: object, mesh: object): { ok(): boolean; error_msg(): string };
		GetAttributeByUniqueId(mesh: object, id: number): object & { num_components(): number };
		GetAttributeDataArrayForAllPoints(mesh: object, attribute: object, type: number, bytes: number, pointer: number): boolean;
		GetTrianglesUInt32Array(mesh: object, bytes: number, pointer: number): boolean;
	};
	DecoderBuffer: new () => DracoObject & { Init(data: Int8Array, length: number): void };
	Mesh: new () => DracoObject & { num_points(): number; num_faces(): number };
	DT_FLOAT32: number;
	HEAPU8: Uint8Array;
	destroy(object: object): void;
	_malloc(bytes: number): number;
	_free(pointer: number): void;
}
type DracoObject = object;

let decoderUrls: { script: string; wasm: string } | null = null;
let module: Promise<DracoModule> | null = null;

export const DracoDecoder = {
	/** URLs of the two files of package "draco3dgltf": `draco_decoder_gltf_nodejs.js` and `draco_decoder_gltf.wasm`. */
	configure(urls: { script: string; wasm: string }): void {
		decoderUrls = urls;
		module = null;
	},
};

async function loadModule({ script, wasm }: { script: string; wasm: string }): Promise<DracoModule> {
	const [text, wasmBinary] = await Promise.all([LoadText(script), LoadFile(wasm)]);
	const holder = { exports: {} as unknown };
	// It looks there for where it runs. As a page's program it takes the bytes that it is given, in Node too.
	const globals = { window: {} };
	new Function("module", "exports", "globalThis", text)(holder, holder.exports, globals);
	return (holder.exports as (options: object) => Promise<DracoModule>)({ wasmBinary }); // what the package's script exports
}

/** The numbers of all packed meshes, by the accessor that stands for them. */
export async function unpackDraco(json: GltfJson, views: Uint8Array[]): Promise<Map<number, Float32Array | Uint32Array>> {
	const unpacked = new Map<number, Float32Array | Uint32Array>();
	const primitives = (json.meshes ?? []).flatMap((mesh) => mesh.primitives).filter((one) => one.extensions?.KHR_draco_mesh_compression);
	if (primitives.length === 0) {
		return unpacked;
	}
	if (!decoderUrls) {
		throw new Error("its geometry is packed with Draco, for which no decoder is set up here");
	}
	module ??= loadModule(decoderUrls).catch((error) => {
		// The next file tries again.
		module = null;
		throw error;
	});
	const draco = await module;
	for (const primitive of primitives) {
		const { bufferView, attributes } = primitive.extensions!.KHR_draco_mesh_compression!; // filtered by it
		const packed = entry(views, bufferView, "buffer view");
		const decoder = new draco.Decoder();
		const buffer = new draco.DecoderBuffer();
		const mesh = new draco.Mesh();
		const read = (bytes: number, fill: (pointer: number) => boolean): ArrayBuffer => {
			const pointer = draco._malloc(bytes);
			try {
				if (!fill(pointer)) {
					throw new Error("its packed geometry is damaged");
				}
				return draco.HEAPU8.slice(pointer, pointer + bytes).buffer as ArrayBuffer;
			} finally {
				draco._free(pointer);
			}
		};
		try {
			buffer.Init(new Int8Array(packed.buffer, packed.byteOffset, packed.length), packed.length);
			const status = decoder.DecodeBufferToMesh(buffer, mesh);
			if (!status.ok()) {
				throw new Error(`its packed geometry can't be read: ${status.error_msg()}`);
			}
			for (const [name, id] of Object.entries(attributes as Record<string, number>)) {
				const attribute = decoder.GetAttributeByUniqueId(mesh, id);
				const bytes = mesh.num_points() * attribute.num_components() * 4;
				const values = read(bytes, (pointer) =>
					decoder.GetAttributeDataArrayForAllPoints(mesh, attribute, draco.DT_FLOAT32, bytes, pointer),
				);
				unpacked.set(primitive.attributes[name] ?? -1, new Float32Array(values));
			}
			const bytes = mesh.num_faces() * 12;
			const indices = read(bytes, (pointer) => decoder.GetTrianglesUInt32Array(mesh, bytes, pointer));
			unpacked.set(primitive.indices ?? -1, new Uint32Array(indices));
		} finally {
			for (const object of [mesh, buffer, decoder]) {
				draco.destroy(object);
			}
		}
	}
	return unpacked;
}
