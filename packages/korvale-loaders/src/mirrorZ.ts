/**
 * From the right-handed world of a file to the engine's. Triangles keep the order of their vertices: mirrored, they wind
 * as the engine's own do.
 */
export function mirrorZ(values: Float32Array): Float32Array {
	for (let at = 2; at < values.length; at += 3) {
		values[at] = -values[at]!;
	}
	return values;
}
