import type { Observable } from "../misc/index.ts";

/**
 * Decoded pixels, as the renderer takes them: the first row is at v = 0. Whether that is the top or the bottom of
 * the source was settled while decoding (`isFlipped`), so nobody flips them again.
 */
export type TextureData =
	| { kind: "image"; bitmap: ImageBitmap }
	/** RGBA. `half`: 16-bit floats. */
	| {
			kind: "pixels";
			width: number;
			height: number;
			pixels: Uint8Array | Uint16Array | Float32Array;
			format: "byte" | "half" | "float";
	  }
	/** An equirectangular panorama of all directions, RGBA, the lowest row first; linear colours. */
	| { kind: "panorama"; width: number; height: number; pixels: Float32Array }
	/** `glFormat` is WebGL's number of the compressed format. */
	| { kind: "compressed"; glFormat: number; mipmaps: { width: number; height: number; data: Uint8Array }[] }
	/** A whole ".ktx2" file, which can only be unpacked for a known GPU. */
	| { kind: "ktx2"; bytes: ArrayBuffer }
	/** A colour lookup table, RGBA, red changing fastest and blue slowest. */
	| { kind: "lookup"; size: number; pixels: Float32Array };

/** The decoded image of one URL, shared by all textures of that URL on one engine, across scenes. */
export interface InternalTexture {
	/** The URL from which it was really loaded. */
	url: string | null;
	isReady: boolean;
	/** Why there is no image. */
	error: string | null;
	width: number;
	height: number;
	/** Size of the source image, also while a compressed copy is shown. */
	baseWidth: number;
	baseHeight: number;
	references: number;
	isCube: boolean;
	/** The first row is the lowest of the source. */
	isFlipped: boolean;
	/** Null while nothing is there, and where images can't be decoded (in Node), though their size is known. */
	data: TextureData | null;
	/** Counts up whenever `data` changes. */
	version: number;
	/** The extension of the file that was really loaded. */
	loadedExtension: string;
	/** What the server said of the file's version ("etag"); null when it said nothing. */
	tag: string | null;
	onLoadedObservable: Observable<InternalTexture>;
}
