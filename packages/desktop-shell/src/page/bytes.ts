import type { ImageFit, ImageInfo, RawImage, RawOptions } from "../messages.ts";
import { maxInLink, request, requestOverHttp } from "./link.ts";

/** Image processing in the main process. An input is a path or the bytes of a file. */
export const images = {
	metadata: (input: string | Uint8Array): Promise<ImageInfo> => request("images.metadata", input),
	/** Resizes to exactly this size. The format stays the same unless another one is given. */
	resize: (input: string | Uint8Array, width: number, height: number, format?: string, fit?: ImageFit): Promise<Uint8Array> =>
		request("images.resize", input, width, height, format, fit),
	raw: (input: string | Uint8Array, options: RawOptions = {}): Promise<RawImage> => request("images.raw", input, options),
	png: (data: Uint8Array, width: number, height: number, channels: number): Promise<Uint8Array> =>
		request("images.png", data, width, height, channels),
};

export const archives = {
	extractTarGz: (archive: string | Uint8Array, folder: string, { strip = 0 }: { strip?: number } = {}): Promise<void> =>
		request("archives.extractTarGz", archive, folder, strip),
};

const compute = (algorithm: "md5" | "sha256", input: Uint8Array | string): Promise<string> =>
	(input.length > maxInLink ? requestOverHttp : request)("digests.compute", algorithm, input);

/** Returns hexadecimal digits. Strings are encoded as UTF-8. */
export const digests = {
	md5: (input: Uint8Array | string): Promise<string> => compute("md5", input),
	sha256: (input: Uint8Array | string): Promise<string> => compute("sha256", input),
	ofFile: (path: string, algorithm: "md5" | "sha256" = "md5"): Promise<string> => request("digests.ofFile", algorithm, path),
};
