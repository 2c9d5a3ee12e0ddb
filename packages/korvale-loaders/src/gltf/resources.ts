// Everything outside the file itself is read before the first object is made.

import { LoadFile, type PlainRecord } from "korvale";
import { entry } from "./checks.ts";
import { unpackDraco } from "./draco.ts";
import type { GltfJson } from "./gltfTypes.ts";

export interface GltfSource {
	json: GltfJson;
	binary: Uint8Array | null;
	rootUrl: string;
	fileName: string;
	/** `preprocessUrlAsync`: rewrites every URL that the loader asks for. */
	options: PlainRecord;
}

/** An image's own bytes, or its URL. */
type ImageSource = { bytes: Uint8Array<ArrayBuffer>; mimeType: string } | { url: string };

export interface GltfResources {
	/** One for each buffer view; those of compressed views are unpacked. */
	views: Uint8Array[];
	images: ImageSource[];
	/** Numbers that lie in no buffer view as they are, by accessor. */
	unpacked: Map<number, Float32Array | Uint32Array>;
}

function decodeName(uri: string): string {
	try {
		return decodeURIComponent(uri);
	} catch {
		// A plain name with a percent sign in it.
		return uri;
	}
}

async function resolveUrl(uri: string, { rootUrl, options }: GltfSource): Promise<string> {
	if (uri.startsWith("data:")) {
		return uri;
	}
	// Files name their neighbours percent-encoded ("%20"), folders of a computer don't.
	const isWebUrl = /^[a-z][a-z0-9+.-]+:\/\//i;
	const name = isWebUrl.test(uri) || isWebUrl.test(rootUrl) ? uri : decodeName(uri);
	const url = isWebUrl.test(uri) ? uri : rootUrl + name;
	return options.preprocessUrlAsync ? options.preprocessUrlAsync(url) : url;
}

async function loadBuffers(source: GltfSource): Promise<(Uint8Array | null)[]> {
	return Promise.all(
		(source.json.buffers ?? []).map(async ({ uri, byteLength, extensions }, index) => {
			if (uri === undefined) {
				// This buffer is never read: it only declares the size of unpacked data.
				const isPlaceholder = extensions?.EXT_meshopt_compression?.fallback;
				if (index !== 0 || !source.binary || isPlaceholder) {
					return null;
				}
				return source.binary;
			}
			const bytes = new Uint8Array(await LoadFile(await resolveUrl(uri, source)));
			if (bytes.length < byteLength) {
				throw new Error(`its data file "${uri.slice(0, 100)}" is cut off`);
			}
			return bytes;
		}),
	);
}

async function readViews({ json }: GltfSource, buffers: (Uint8Array | null)[]): Promise<Uint8Array[]> {
	const cut = (buffer: number, offset: number, length: number) => {
		const bytes = entry(buffers, buffer, "buffer");
		if (!bytes) {
			throw new Error(`it is damaged: buffer ${buffer} has no data`);
		}
		if (offset < 0 || length < 0 || offset + length > bytes.length) {
			throw new Error(`it is damaged: it refers to data past the end of buffer ${buffer}`);
		}
		return bytes.subarray(offset, offset + length);
	};
	const isCompressed = json.bufferViews?.some(({ extensions }) => extensions?.EXT_meshopt_compression);
	const { MeshoptDecoder } = isCompressed ? await import("meshoptimizer/decoder") : { MeshoptDecoder: null };
	await MeshoptDecoder?.ready;
	const views = json.bufferViews ?? [];
	const images = new Set(json.images?.flatMap(({ bufferView }) => bufferView ?? []));
	const sum = (lengths: number[]) => lengths.reduce((total, length) => total + length, 0);
	// Vertices would keep the images in memory that lie in the same buffer. Views that overlap could make any number of copies.
	const isCopied = images.size > 0 && sum(views.map(({ byteLength }) => byteLength)) <= sum(buffers.map((bytes) => bytes?.length ?? 0));
	return views.map(({ buffer, byteOffset = 0, byteLength, extensions }, index) => {
		const packed = extensions?.EXT_meshopt_compression;
		if (!packed || !MeshoptDecoder) {
			const bytes = cut(buffer, byteOffset, byteLength);
			return isCopied && !images.has(index) ? bytes.slice() : bytes;
		}
		const unpacked = new Uint8Array(packed.count * packed.byteStride);
		const bytes = cut(packed.buffer, packed.byteOffset ?? 0, packed.byteLength);
		MeshoptDecoder.decodeGltfBuffer(unpacked, packed.count, packed.byteStride, bytes, packed.mode, packed.filter);
		return unpacked;
	});
}

async function readImages(source: GltfSource, views: Uint8Array[]): Promise<ImageSource[]> {
	return Promise.all(
		(source.json.images ?? []).map(async ({ uri, bufferView, mimeType }) => {
			if (uri !== undefined && !uri.startsWith("data:")) {
				return { url: await resolveUrl(uri, source) };
			}
			if (uri !== undefined) {
				const bytes = new Uint8Array(await LoadFile(uri));
				return { bytes, mimeType: mimeType ?? /^data:([^;,]+)/.exec(uri)?.[1] ?? "image/png" };
			}
			// A copy: the whole file would stay in memory for one image.
			return { bytes: entry(views, bufferView ?? -1, "buffer view").slice(), mimeType: mimeType ?? "image/png" };
		}),
	);
}

export async function loadResources(source: GltfSource): Promise<GltfResources> {
	const views = await readViews(source, await loadBuffers(source));
	return { views, images: await readImages(source, views), unpacked: await unpackDraco(source.json, views) };
}
