import type { ImageFit, ImageInfo, RawImage } from "../messages.ts";
import { maxInLink, request, requestOverHttp } from "./link.ts";

/** Image processing outside the page. An input is a path or the file's bytes. */
export const images = {
	metadata: (input: string | Uint8Array): Promise<ImageInfo> => request("images.metadata", input),
	/** To exactly this size; in the input's own format unless another one is named. */
	resize: (input: string | Uint8Array, width: number, height: number, format?: string, fit?: ImageFit): Promise<Uint8Array> =>
		request("images.resize", input, width, height, format, fit),
	raw: (input: string | Uint8Array, options: { width?: number; height?: number; channels?: 1 | 4 } = {}): Promise<RawImage> =>
		request("images.raw", input, options),
	png: (data: Uint8Array, width: number, height: number, channels: number): Promise<Uint8Array> =>
		request("images.png", data, width, height, channels),
};

export const archives = {
	extractTarGz: (archive: string | Uint8Array, folder: string, { strip = 0 }: { strip?: number } = {}): Promise<void> =>
		request("archives.extractTarGz", archive, folder, strip),
};

const compute = (algorithm: "md5" | "sha256", input: Uint8Array | string): Promise<string> =>
	(input.length > maxInLink ? requestOverHttp : request)("digests.compute", algorithm, input);

/** As hexadecimal text. A text counts as its UTF-8 bytes. */
export const digests = {
	md5: (input: Uint8Array | string): Promise<string> => compute("md5", input),
	sha256: (input: Uint8Array | string): Promise<string> => compute("sha256", input),
	ofFile: (path: string, algorithm: "md5" | "sha256" = "md5"): Promise<string> => request("digests.ofFile", algorithm, path),
};
