/** The same triangles, with the first of all vertices at one place in the stead of the others. Flat ones go. */
export function weldVertices(positions: ArrayLike<number>, indices: ArrayLike<number>): Uint32Array {
	const firstAt = new Map<string, number>();
	const first = new Uint32Array(positions.length / 3);
	for (let vertex = 0; vertex < first.length; vertex++) {
		const place = `${positions[vertex * 3]},${positions[vertex * 3 + 1]},${positions[vertex * 3 + 2]}`;
		const known = firstAt.get(place);
		first[vertex] = known ?? vertex;
		if (known === undefined) {
			firstAt.set(place, vertex);
		}
	}
	const triangles = new Uint32Array(indices.length);
	let length = 0;
	for (let at = 0; at + 2 < indices.length; at += 3) {
		const [a, b, c] = [first[indices[at]], first[indices[at + 1]], first[indices[at + 2]]];
		if (a !== b && b !== c && c !== a) {
			triangles[length++] = a;
			triangles[length++] = b;
			triangles[length++] = c;
		}
	}
	return triangles.slice(0, length);
}
