import type { OrmMaps } from "./tasks.ts";

/** As the shell has them, wherever this runs. */
interface Images {
	metadata(path: string): Promise<{ width: number; height: number }>;
	raw(path: string, options: { width: number; height: number; channels: 1 | 4 }): Promise<{ data: Uint8Array }>;
	png(data: Uint8Array, width: number, height: number, channels: number): Promise<Uint8Array>;
}

/** Writes a grey image, or one value, into a channel of another image. */
async function fillChannel(
	images: Images,
	{ data, width, height, channels }: { data: Uint8Array; width: number; height: number; channels: number },
	channel: number,
	source: string | number,
): Promise<void> {
	const plane = typeof source === "string" ? (await images.raw(source, { width, height, channels: 1 })).data : null;
	for (let pixel = 0, at = channel; pixel < width * height; pixel++, at += channels) {
		data[at] = plane ? plane[pixel]! : (source as number);
	}
}

/** Heights beside the normals, where materials look for them: in the alpha channel, whatever that was. */
export async function packNormalParallax(images: Images, normal: string, displacement: string): Promise<Uint8Array> {
	const { width, height } = await images.metadata(normal);
	const { data } = await images.raw(normal, { width, height, channels: 4 });
	await fillChannel(images, { data, width, height, channels: 4 }, 3, displacement);
	return images.png(data, width, height, 4);
}

/** Occlusion, roughness and metalness in one image, as large as the first of these that there is. */
export async function packOrm(images: Images, { ao, roughness, metallic }: OrmMaps): Promise<Uint8Array> {
	const { width, height } = await images.metadata((roughness ?? ao ?? metallic)!); // nobody packs nothing
	const image = { data: new Uint8Array(width * height * 3), width, height, channels: 3 };
	const sources = [ao ?? 255, roughness ?? 255, metallic ?? 0];
	await Promise.all(sources.map((source, channel) => fillChannel(images, image, channel, source)));
	return images.png(image.data, width, height, 3);
}
