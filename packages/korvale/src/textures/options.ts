export interface TextureLoadOptions {
	noMipmap?: boolean;
	/** Flip the image, so that its lowest row is at v = 0. */
	invertY?: boolean;
	samplingMode?: number;
	/** The file's bytes (or Base64 text), instead of a request. */
	buffer?: ArrayBuffer | ArrayBufferView | string | Blob | null;
	/** The buffer is what the URL holds now: all textures with this URL may have it. */
	isShared?: boolean | undefined;
	mimeType?: string;
	/** Overrides the URL's own extension, as in ".env". */
	extension?: string;
	/** Pixels of one face of a cube. */
	size?: number;
	gammaSpace?: boolean;
	onLoad?: () => void;
	onError?: (message: string) => void;
}
