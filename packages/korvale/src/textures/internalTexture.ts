import type { Observable } from "../misc/index.ts";

/** A decoded picture, as the drawing side takes it. Rows run from the top unless `flipY` was applied while decoding. */
export type PictureData =
	| { kind: "image"; bitmap: ImageBitmap }
	| {
			kind: "pixels";
			width: number;
			height: number;
			pixels: Uint8Array | Uint16Array | Float32Array /** half: 16-bit floats */;
			format: "byte" | "half" | "float";
	  }
	| {
			kind: "cube";
			size: number /** +x, −x, +y, −y, +z, −z; then the next mipmap's six */;
			faces: Float32Array[];
			mipmaps: number;
			prefiltered: boolean;
	  }
	| { kind: "panorama"; width: number; height: number; pixels: Float32Array }
	| {
			kind: "compressed";
			format: "astc" | "dxt1" | "dxt5" | "pvrtc" | "etc1" | "etc2" | "bc7";
			mipmaps: { width: number; height: number; data: Uint8Array }[];
	  }
	| { kind: "lookup"; size: number; pixels: Float32Array };

/** One picture, shared by all textures of one resolved address on one engine, across scenes. */
export interface InternalTexture {
	url: string | null;
	isReady: boolean;
	error: string | null;
	width: number;
	height: number;
	/** Size of the source picture, also while a compressed copy is shown. */
	baseWidth: number;
	baseHeight: number;
	references: number;
	isCube: boolean;
	data: PictureData | null;
	/** Counts up whenever `data` changes. */
	version: number;
	/** The ending of the file that was really loaded. */
	loadedExtension: string;
	onLoadedObservable: Observable<InternalTexture>;
}
