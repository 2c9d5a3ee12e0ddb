import sharp from "sharp";

/** The mean colour of the middle of an image. */
export async function readMiddle(picture: Buffer): Promise<number[]> {
	const { width, height } = await sharp(picture).metadata();
	const region = { left: Math.floor(width * 0.45), top: Math.floor(height * 0.45), width: 12, height: 12 };
	const { channels } = await sharp(await sharp(picture).extract(region).toBuffer()).stats();
	return channels.slice(0, 3).map(({ mean }) => mean);
}
