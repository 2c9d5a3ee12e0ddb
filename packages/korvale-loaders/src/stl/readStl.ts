export interface Solid {
	name: string;
	/** Three vertices for each triangle, shared with none. */
	positions: Float32Array;
	normals: Float32Array;
}

const headBytes = 84;
const triangleBytes = 50;

export function readStl(data: ArrayBuffer): Solid[] {
	// Some binary files begin with "solid" too, so their length decides: a text gives far too many triangles here.
	const triangles = data.byteLength >= headBytes ? new DataView(data).getUint32(80, true) : -1;
	if (triangles > 0 && data.byteLength >= headBytes + triangles * triangleBytes) {
		return [readBinary(data, triangles)];
	}
	const text = new TextDecoder().decode(data);
	const solids = /^\s*solid/i.test(text) ? readText(text) : [];
	if (solids.length === 0) {
		throw new Error("it holds no triangles, or is cut off");
	}
	return solids;
}

function readBinary(data: ArrayBuffer, triangles: number): Solid {
	const view = new DataView(data);
	const positions = new Float32Array(triangles * 9);
	for (let triangle = 0; triangle < triangles; triangle++) {
		const start = headBytes + triangle * triangleBytes + 12;
		for (let value = 0; value < 9; value++) {
			positions[triangle * 9 + value] = view.getFloat32(start + value * 4, true);
		}
	}
	return { name: "", positions, normals: computeFaceNormals(positions) };
}

function readText(text: string): Solid[] {
	const solids: Solid[] = [];
	for (const [, name, body] of text.matchAll(/^\s*solid\b([^\n]*)\n([\s\S]*?)^\s*endsolid/gim)) {
		const numbers = [...body!.matchAll(/vertex\s+(\S+)\s+(\S+)\s+(\S+)/gi)].flatMap(([, x, y, z]) => [Number(x), Number(y), Number(z)]);
		if (numbers.some(Number.isNaN) || numbers.length % 9 !== 0) {
			throw new Error(`its solid "${name!.trim()}" is damaged`);
		}
		if (numbers.length > 0) {
			const positions = Float32Array.from(numbers);
			solids.push({ name: name!.trim(), positions, normals: computeFaceNormals(positions) });
		}
	}
	return solids;
}

/** From the corners: the normals that files store are often empty. */
function computeFaceNormals(positions: Float32Array): Float32Array {
	const normals = new Float32Array(positions.length);
	for (let at = 0; at < positions.length; at += 9) {
		const [ax, ay, az, bx, by, bz, cx, cy, cz] = positions.subarray(at, at + 9) as unknown as number[]; // nine numbers
		const [ux, uy, uz] = [bx! - ax!, by! - ay!, bz! - az!];
		const [vx, vy, vz] = [cx! - ax!, cy! - ay!, cz! - az!];
		const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
		const length = Math.hypot(...normal) || 1;
		for (let value = 0; value < 9; value++) {
			normals[at + value] = normal[value % 3]! / length;
		}
	}
	return normals;
}
