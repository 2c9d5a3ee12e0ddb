/*
 * Drives `decodeSmall` with a fake decoder that returns plain objects and counts how many are open
 * at once.
 */
import { expect, test } from "vitest";
import { decodeSmall } from "./small-images.ts";

test("large images are decoded one by one, and reduced without being flipped twice", async () => {
	let [open, most] = [0, 0];
	const decode = decodeSmall((async (source: Partial<ImageBitmap>, options: ImageBitmapOptions = {}) => {
		most = Math.max(most, ++open);
		await null;
		const { resizeWidth: width = source.width, resizeHeight: height = source.height, imageOrientation } = options;
		return { width, height, imageOrientation, close: () => open-- };
	}) as never);
	const sizes = [
		[4096, 2048],
		[10, 5000],
		[300, 1024],
	];
	const images = await Promise.all(sizes.map(([width, height]) => decode({ width, height } as ImageBitmap, { imageOrientation: "flipY" })));
	// 4096 × 0.25 is 1024, and 10 × 0.2048 rounds to 2. An exact 1024 is returned as first
	// decoded, so it alone keeps "flipY".
	expect(images).toMatchObject([
		{ width: 1024, height: 512, imageOrientation: "from-image" },
		{ width: 2, height: 1024, imageOrientation: "from-image" },
		{ width: 300, height: 1024, imageOrientation: "flipY" },
	]);
	// The three results stay open. Sources decoded side by side would push the peak to 4 or more.
	expect([open, most]).toEqual([3, 3]);
});
