export interface TextureLoadOptions {
	noMipmap?: boolean;
	/** Turn the picture upside down, so that its lowest row is at v = 0. */
	invertY?: boolean;
	samplingMode?: number;
	/** The file's bytes (or Base64 text), in place of a request. */
	buffer?: ArrayBuffer | ArrayBufferView | string | Blob | null;
	mimeType?: string;
	/** In place of the address's own ending, such as ".env". */
	extension?: string;
	/** Pixels of one face of a cube. */
	size?: number;
	gammaSpace?: boolean;
	onLoad?: () => void;
	onError?: (message: string) => void;
}
