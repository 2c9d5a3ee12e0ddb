// How several images become one. No file is touched here.

/** One channel of an image: the byte at `at` in each pixel of `step` bytes. */
export interface Channel {
	data: Uint8Array;
	step: number;
	at: number;
	/** Its last row comes first. */
	isUpsideDown: boolean;
}

/** The sources of red, green, blue and alpha in the new image. A channel without a source is filled with the maximum. */
export type Packing = readonly [red: Channel | null, green: Channel | null, blue: Channel | null, alpha: Channel | null];

export function packPixels(width: number, height: number, packing: Packing): Uint8Array {
	const packed = new Uint8Array(width * height * 4).fill(255);
	for (const [target, channel] of packing.entries()) {
		if (!channel) {
			continue;
		}
		const { data, step, at, isUpsideDown } = channel;
		for (let row = 0; row < height; row++) {
			let from = (isUpsideDown ? height - 1 - row : row) * width * step + at;
			let to = row * width * 4 + target;
			for (let column = 0; column < width; column++, from += step, to += 4) {
				packed[to] = data[from]!;
			}
		}
	}
	return packed;
}
