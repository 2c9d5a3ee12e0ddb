import type { Sharp } from "sharp";
import type { HandlersOf } from "./handlers.ts";

/** Loaded with the first picture: half of all starts never need it. */
async function open(input: string | Uint8Array): Promise<Sharp> {
	const { default: sharp } = await import("sharp");
	return sharp(input, { limitInputPixels: false });
}

export const images: HandlersOf<"images"> = {
	"images.metadata": async (_, input) => {
		const { format = "", width = 0, height = 0, hasAlpha = false } = await (await open(input)).metadata();
		return { format, width, height, hasAlpha };
	},
	"images.resize": async (_, input, width, height, format) => {
		const image = (await open(input)).resize(width, height, { fit: "fill" });
		return (format ? image.toFormat(format as "png") : image).toBuffer();
	},
	"images.raw": async (_, input, { width, height, channels }) => {
		let image = await open(input);
		if (width || height) {
			image = image.resize(width, height, { fit: "fill" });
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
