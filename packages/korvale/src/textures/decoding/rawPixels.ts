/** RGBA, four values a pixel. */
export interface RawPixels {
	width: number;
	height: number;
	pixels: Uint8Array | Uint16Array | Float32Array;
	format: "byte" | "half" | "float";
	/** The first row is the lowest. */
	isFlipped: boolean;
}

export function flipRows(image: RawPixels): RawPixels {
	const { width, height, pixels } = image;
	// A copy keeps the type of the array and leaves the caller's pixels alone. Flipping in place
	// would overwrite rows before they are read.
	const flipped = pixels.slice();
	const rowLength = width * 4;
	for (let row = 0; row < height; row++) {
		flipped.set(pixels.subarray(row * rowLength, (row + 1) * rowLength), (height - 1 - row) * rowLength);
	}
	return { ...image, pixels: flipped, isFlipped: !image.isFlipped };
}
