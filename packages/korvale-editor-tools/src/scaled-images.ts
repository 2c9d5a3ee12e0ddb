export interface ImageSize {
	width: number;
	height: number;
}

const isPowerOfTwo = (value: number) => value > 0 && (value & (value - 1)) === 0;
const lowerToPowerOfTwo = (value: number) => 2 ** Math.floor(Math.log2(value));

/**
 * The sizes of the copies for games with medium and low quality. If one side of the original is a power of two, all sides of the
 * copies are.
 */
export function getScaledSizes({ width, height }: ImageSize): ImageSize[] {
	const isFitted = isPowerOfTwo(width) || isPowerOfTwo(height);
	return [0.66, 0.33].map((factor) => {
		const [scaledWidth, scaledHeight] = [width, height].map((side) => {
			// Many models contain images of a single pixel, which can't be scaled down.
			const scaled = Math.max(1, Math.trunc(side * factor));
			return isFitted ? lowerToPowerOfTwo(scaled) : scaled;
		}) as [number, number];
		return { width: scaledWidth, height: scaledHeight };
	});
}

/** "wood.png" → "wood_512_256.png" */
export const getScaledName = (path: string, { width, height }: ImageSize): string =>
	path.replace(/\.[^./]*$/, (extension) => `_${width}_${height}${extension.toLowerCase()}`);
