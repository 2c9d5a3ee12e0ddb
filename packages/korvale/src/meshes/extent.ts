// An extent is an axis-aligned box as six numbers, beginning with the minimum. In this form, many boxes can be stored in one
// array, without an object for each.

/** Makes the extent empty. */
export function clearExtent(extent: Float64Array): Float64Array {
	return extent.fill(Number.POSITIVE_INFINITY, 0, 3).fill(Number.NEGATIVE_INFINITY, 3, 6);
}

export function measureExtent(positions: ArrayLike<number>, result: Float64Array): Float64Array {
	let lowX = Number.POSITIVE_INFINITY;
	let lowY = lowX;
	let lowZ = lowX;
	let highX = Number.NEGATIVE_INFINITY;
	let highY = highX;
	let highZ = highX;
	for (let at = 0; at + 2 < positions.length; at += 3) {
		const x = positions[at]!;
		const y = positions[at + 1]!;
		const z = positions[at + 2]!;
		lowX = Math.min(lowX, x);
		lowY = Math.min(lowY, y);
		lowZ = Math.min(lowZ, z);
		highX = Math.max(highX, x);
		highY = Math.max(highY, y);
		highZ = Math.max(highZ, z);
	}
	result[0] = lowX;
	result[1] = lowY;
	result[2] = lowZ;
	result[3] = highX;
	result[4] = highY;
	result[5] = highZ;
	return result;
}

/** Extends `result` to contain a transformed box. The box and the matrix may be parts of longer arrays. */
export function addMovedBox(
	result: Float64Array,
	box: ArrayLike<number>,
	boxAt: number,
	matrix: ArrayLike<number>,
	matrixAt: number,
): void {
	for (let axis = 0; axis < 3; axis++) {
		let center = matrix[matrixAt + 12 + axis]!;
		let half = 0;
		for (let from = 0; from < 3; from++) {
			const factor = matrix[matrixAt + from * 4 + axis]!;
			center += (factor * (box[boxAt + from]! + box[boxAt + from + 3]!)) / 2;
			half += (Math.abs(factor) * (box[boxAt + from + 3]! - box[boxAt + from]!)) / 2;
		}
		result[axis] = Math.min(result[axis]!, center - half);
		result[axis + 3] = Math.max(result[axis + 3]!, center + half);
	}
}
