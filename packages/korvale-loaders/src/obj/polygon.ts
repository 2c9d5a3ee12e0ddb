/** Vertex indices of triangle fans, by the number of vertices. */
const fans: number[][] = [];

function fanOf(count: number): number[] {
	fans[count] ??= Array.from({ length: Math.max(0, count - 2) }, (_, triangle) => [0, triangle + 1, triangle + 2]).flat();
	return fans[count];
}

/** Twice the area that a triangle covers when seen along `x`, `y`, `z`; less than 0 from behind. */
function areaAlong(at: ArrayLike<number>, b: number, c: number, x: number, y: number, z: number): number {
	const [ux, uy, uz] = [at[b]! - at[0]!, at[b + 1]! - at[1]!, at[b + 2]! - at[2]!];
	const [vx, vy, vz] = [at[c]! - at[0]!, at[c + 1]! - at[1]!, at[c + 2]! - at[2]!];
	return (uy * vz - uz * vy) * x + (uz * vx - ux * vz) * y + (ux * vy - uy * vx) * z;
}

/**
 * Cuts a flat polygon into triangles that fill it and nothing else, also where it has dents. Returns indices into the list of
 * vertices, which has three numbers for each.
 */
export function triangulatePolygon(at: ArrayLike<number>, count: number): number[] {
	const fan = fanOf(count);
	if (count < 4) {
		return fan;
	}
	const [x, y, z] = [areaVector(at, count, 0), areaVector(at, count, 1), areaVector(at, count, 2)];
	for (let corner = 2; corner < count; corner++) {
		if (areaAlong(at, corner * 3 - 3, corner * 3, x, y, z) < 0) {
			return cutEars(flatten(at, count, [x, y, z]), count);
		}
	}
	return fan;
}

/** The polygon's area as seen along one axis: together the three are its normal. */
function areaVector(at: ArrayLike<number>, count: number, axis: number): number {
	const [u, v] = [(axis + 1) % 3, (axis + 2) % 3];
	let area = 0;
	for (let corner = 0; corner < count; corner++) {
		const [from, to] = [corner * 3, ((corner + 1) % count) * 3];
		area += at[from + u]! * at[to + v]! - at[to + u]! * at[from + v]!;
	}
	return area;
}

/** Two numbers a vertex, seen from the polygon's front, where they run counterclockwise. */
function flatten(at: ArrayLike<number>, count: number, normal: number[]): Float64Array {
	const sizes = normal.map(Math.abs);
	const axis = sizes.indexOf(Math.max(...sizes));
	const [u, v] = normal[axis]! < 0 ? [(axis + 2) % 3, (axis + 1) % 3] : [(axis + 1) % 3, (axis + 2) % 3];
	return Float64Array.from({ length: count * 2 }, (_, index) => at[(index >> 1) * 3 + (index % 2 === 0 ? u : v)]!);
}

function cutEars(flat: Float64Array, count: number): number[] {
	const isLeft = (a: number, b: number, c: number) =>
		(flat[b * 2]! - flat[a * 2]!) * (flat[c * 2 + 1]! - flat[a * 2 + 1]!) -
		(flat[b * 2 + 1]! - flat[a * 2 + 1]!) * (flat[c * 2]! - flat[a * 2]!);
	// A hole hangs on the outline by an edge that is gone along twice, so that two vertices lie at one position.
	const isAt = (a: number, b: number) => flat[a * 2] === flat[b * 2] && flat[a * 2 + 1] === flat[b * 2 + 1];
	const corners = Array.from({ length: count }, (_, index) => index);
	const triangles: number[] = [];
	while (corners.length > 3) {
		// Ear clipping: a vertex that sticks out, and whose triangle holds none of the others, can be cut off.
		const ear = corners.findIndex((corner, index) => {
			const [before, after] = [corners.at(index - 1)!, corners[(index + 1) % corners.length]!];
			const holds = (other: number) =>
				![before, corner, after].some((own) => isAt(own, other)) &&
				isLeft(before, corner, other) >= 0 &&
				isLeft(corner, after, other) >= 0 &&
				isLeft(after, before, other) >= 0;
			return isLeft(before, corner, after) > 0 && !corners.some(holds);
		});
		// None: it crosses itself, or what is left has no area.
		const index = Math.max(0, ear);
		triangles.push(corners.at(index - 1)!, corners[index]!, corners[(index + 1) % corners.length]!);
		corners.splice(index, 1);
	}
	return [...triangles, ...corners];
}
