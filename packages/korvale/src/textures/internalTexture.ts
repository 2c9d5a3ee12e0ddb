import type { Observable } from "../misc/index.ts";

/**
 * A decoded picture, as the drawing side takes it: the first row is at v = 0. Whether that is the top or the bottom of
 * the source was settled while decoding (`isFlipped`), so nobody turns it again.
 */
export type PictureData =
	| { kind: "image"; bitmap: ImageBitmap }
	/** RGBA. `half`: 16-bit floats. */
	| {
			kind: "pixels";
			width: number;
			height: number;
			pixels: Uint8Array | Uint16Array | Float32Array;
			format: "byte" | "half" | "float";
	  }
	/** All directions in one picture, RGBA, the lowest row first; in proportion to the light. */
	| { kind: "panorama"; width: number; height: number; pixels: Float32Array }
	/** `glFormat` is the number by which the graphics card knows the compression. */
	| { kind: "compressed"; glFormat: number; mipmaps: { width: number; height: number; data: Uint8Array }[] }
	/** A whole ".ktx2" file, which can only be unpacked for a known graphics card. */
	| { kind: "ktx2"; bytes: ArrayBuffer }
	/** A table of colours, RGBA, red changing fastest and blue slowest. */
	| { kind: "lookup"; size: number; pixels: Float32Array };

/** One picture, shared by all textures of one resolved address on one engine, across scenes. */
export interface InternalTexture {
	/** The address from which it was really loaded. */
	url: string | null;
	isReady: boolean;
	/** Why there is no picture. */
	error: string | null;
	width: number;
	height: number;
	/** Size of the source picture, also while a compressed copy is shown. */
	baseWidth: number;
	baseHeight: number;
	references: number;
	isCube: boolean;
	/** The first row is the lowest of the source. */
	isFlipped: boolean;
	/** Null while nothing is there, and where pictures can't be decoded (in Node), though their size is known. */
	data: PictureData | null;
	/** Counts up whenever `data` changes. */
	version: number;
	/** The ending of the file that was really loaded. */
	loadedExtension: string;
	/** What the server said of the file's version ("etag"); null when it said nothing. */
	tag: string | null;
	onLoadedObservable: Observable<InternalTexture>;
}
