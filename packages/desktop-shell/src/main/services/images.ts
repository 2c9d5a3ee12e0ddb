import type { Sharp } from "sharp";
import type { ImageFit, ImageInfo, RawImage, RawOptions } from "../../messages.ts";
import type { FileAccess } from "../file-access.ts";
import type { Sender } from "../http/server.ts";
import type { HandlersOf } from "./handlers.ts";
import { requireRegularFile } from "./regular-file.ts";

/** Loaded when it is first used, because half of all sessions never need it. */
async function open(fileAccess: FileAccess, input: string | Uint8Array): Promise<Sharp> {
	if (typeof input === "string") {
		await fileAccess.mayRead(input);
		await requireRegularFile(input);
	}
	const { default: sharp } = await import("sharp");
	// Many phones store photos unrotated, with their orientation in the metadata. Pages and textures apply it, so this does, too.
	return sharp(input, { limitInputPixels: false, autoOrient: true });
}

export const images: HandlersOf<"images"> = {
	"images.metadata": async ({ window: { fileAccess } }, input) => {
		const { format = "", autoOrient, hasAlpha = false } = await (await open(fileAccess, input)).metadata();
		return { format, ...autoOrient, hasAlpha };
	},
	"images.resize": async ({ window: { fileAccess } }, input, width, height, format, fit = "fill") => {
		const image = (await open(fileAccess, input)).resize(width, height, { fit });
		return (format ? image.toFormat(format as "png") : image).toBuffer();
	},
	"images.raw": async ({ window: { fileAccess } }, input, { width, height, channels, keepsDepth }) => {
		let image = await open(fileAccess, input);
		if (width || height) {
			image = image.resize(width, height, { fit: "fill" });
		}
		if (keepsDepth && (await image.metadata()).depth === "ushort") {
			const deep = image.toColourspace("rgb16").ensureAlpha().raw({ depth: "ushort" });
			const { data, info } = await deep.toBuffer({ resolveWithObject: true });
			return { data, width: info.width, height: info.height, isDeep: true };
		}
		image =
			channels === 1
				? image.greyscale().removeAlpha().toColourspace("b-w")
				: channels === 4
					? image.toColourspace("srgb").ensureAlpha()
					: image;
		const { data, info } = await image.raw({ depth: "uchar" }).toBuffer({ resolveWithObject: true });
		return { data, width: info.width, height: info.height };
	},
	"images.png": async (_, data, width, height, channels) => {
		const { default: sharp } = await import("sharp");
		return sharp(data, { raw: { width, height, channels: channels as 4 }, limitInputPixels: false })
			.png()
			.toBuffer();
	},
};

/** The same for threads and programs, which have no window. */
export function createImages(fileAccess: FileAccess) {
	const sender = { window: { fileAccess } } as Sender; // images only use the window's access rights
	return {
		metadata: async (input: string | Uint8Array): Promise<ImageInfo> => images["images.metadata"](sender, input),
		resize: async (input: string | Uint8Array, width: number, height: number, format?: string, fit?: ImageFit): Promise<Uint8Array> =>
			images["images.resize"](sender, input, width, height, format, fit),
		raw: async (input: string | Uint8Array, options: RawOptions = {}): Promise<RawImage> => images["images.raw"](sender, input, options),
		png: async (data: Uint8Array, width: number, height: number, channels: number): Promise<Uint8Array> =>
			images["images.png"](sender, data, width, height, channels),
	};
}
