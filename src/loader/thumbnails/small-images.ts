import { createLimiter } from "../../tools/limiter.ts";

const largest = 1024;

type Decode = (source: ImageBitmapSource, options?: ImageBitmapOptions) => Promise<ImageBitmap>;

/** Thumbnails are small: whole images of some models would take gigabytes. One is decoded at a time. */
export function decodeSmall(decode: Decode): Decode {
	const limit = createLimiter(1);
	return (source, options) =>
		limit(async () => {
			const image = await decode(source, options);
			const { width, height } = image;
			const scale = largest / Math.max(width, height);
			if (scale >= 1) {
				return image;
			}
			const [resizeWidth, resizeHeight] = [width, height].map((length) => Math.max(1, Math.round(length * scale)));
			const small = await decode(image, { ...options, imageOrientation: "from-image", resizeWidth, resizeHeight });
			image.close();
			return small;
		});
}
