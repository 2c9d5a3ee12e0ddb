import sharp from "sharp";
import { expect, test } from "vitest";
import type { FileAccess } from "../file-access.ts";
import { createImages } from "./images.ts";

test("whoever asks for it gets all 16 bits of an image that has so many, and 8 of others", async () => {
	const heights = Uint16Array.of(0, 1000, 1100, 65535);
	const image = sharp(heights, { raw: { width: 4, height: 1, channels: 1 } });
	const deep = await image.clone().toColourspace("grey16").png().toBuffer();
	const images = createImages({} as FileAccess); // only paths need it
	const { data, isDeep } = await images.raw(deep, { channels: 4, keepsDepth: true });
	expect([isDeep, new Uint16Array(data.slice().buffer).filter((_, at) => at % 4 === 0)]).toEqual([true, heights]);
	expect((await images.raw(deep, { channels: 4 })).data).toHaveLength(16);
	const plain = await image.png().toBuffer();
	expect(await images.raw(plain, { channels: 4, keepsDepth: true })).toEqual(await images.raw(plain, { channels: 4 }));
});
