/** `from`, doubled as long as it does not exceed the limit. */
export function getPowerOfTwoSizesUntil(limit = 4096, from = 1): number[] {
	const sizes: number[] = [];
	for (let size = from; size > 0 && size <= limit; size *= 2) {
		sizes.push(size);
	}
	return sizes;
}

/** The largest power of two that does not exceed the limit; 0 when there is none. */
export function getPowerOfTwoUntil(limit: number): number {
	return getPowerOfTwoSizesUntil(limit).at(-1) ?? 0;
}
