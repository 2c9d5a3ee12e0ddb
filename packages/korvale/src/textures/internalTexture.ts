import type { Observable } from "../misc/index.ts";

/**
 * Decoded pixels for the renderer: the first row is at v = 0. Images are flipped while decoding if necessary (`isFlipped`), and
 * never afterwards.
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
	/** An equirectangular panorama of all directions: RGBA, linear colours, beginning with the lowest row. */
	| { kind: "panorama"; width: number; height: number; pixels: Float32Array }
	/** `glFormat` is WebGL's constant for the compressed format. */
	| { kind: "compressed"; glFormat: number; mipmaps: { width: number; height: number; data: Uint8Array }[] }
	/** A whole ".ktx2" file, which can only be decoded for a known GPU. */
	| { kind: "ktx2"; bytes: ArrayBuffer }
	/** A colour lookup table: RGBA, red changes fastest and blue slowest. */
	| { kind: "lookup"; size: number; pixels: Float32Array };

/** The decoded image of one URL. Shared by all textures with that URL on one engine, even in different scenes. */
export interface InternalTexture {
	/** The URL from which it was really loaded. */
	url: string | null;
	isReady: boolean;
	/** Why there is no image. */
	error: string | null;
	width: number;
	height: number;
	/** Size of the original image, even while a compressed copy is shown. */
	baseWidth: number;
	baseHeight: number;
	references: number;
	isCube: boolean;
	/** The first row is the lowest of the original. */
	isFlipped: boolean;
	/** Null until the image is loaded, and in Node, where images can't be decoded although their size is known. */
	data: TextureData | null;
	/** Increases whenever `data` changes. */
	version: number;
	/** The extension of the file that was really loaded. */
	loadedExtension: string;
	/** The version of the file according to the server ("etag"); null if it didn't send one. */
	tag: string | null;
	onLoadedObservable: Observable<InternalTexture>;
	/** Ends the download of an image that nobody needs any more. */
	loading: AbortController;
}
