import { growingFloats } from "../growingArray.ts";
import { TextReader } from "../textReader.ts";

export interface Solid {
	name: string;
	/** Three vertices for each triangle, shared with none. */
	positions: Float32Array;
	normals: Float32Array;
	indices: Uint32Array;
}

const headBytes = 84;
const triangleBytes = 50;

export function readStl(bytes: Uint8Array): Solid[] {
	const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
	// Some binary files begin with "solid" too, so their length decides: a text gives far too many triangles here.
	const triangles = bytes.length >= headBytes ? view.getUint32(80, true) : -1;
	if (triangles > 0 && bytes.length >= headBytes + triangles * triangleBytes) {
		return [readBinary(view, triangles)];
	}
	const solids = readText(bytes);
	if (solids.length === 0) {
		throw new Error("it holds no triangles, or is cut off");
	}
	return solids;
}

function readBinary(view: DataView, triangles: number): Solid {
	const positions = new Float32Array(triangles * 9);
	for (let at = 0, start = headBytes + 12; at < positions.length; at += 9, start += triangleBytes) {
		let sum = 0;
		for (let value = 0; value < 9; value++) {
			const position = view.getFloat32(start + value * 4, true);
			positions[at + value] = position;
			sum += Math.abs(position);
		}
		if (!(sum < Number.POSITIVE_INFINITY)) {
			throw new Error(`its triangle ${at / 9 + 1} has a corner that lies nowhere`);
		}
	}
	return finish("", positions);
}

function readText(bytes: Uint8Array): Solid[] {
	const reader = new TextReader(bytes);
	const solids: Solid[] = [];
	let solid: { name: string; positions: ReturnType<typeof growingFloats> } | null = null;
	do {
		const word = reader.hasMore() ? reader.readWord() : "";
		if (word === "solid") {
			solid = { name: reader.readRest(), positions: growingFloats() };
		} else if (word === "vertex" && solid) {
			solid.positions.reserve(3);
			for (let value = 0; value < 3; value++) {
				solid.positions.data[solid.positions.length++] = reader.readNumber();
			}
		} else if (word === "endsolid" && solid) {
			const { name, positions } = solid;
			if (positions.length % 9 !== 0) {
				throw new Error(`its solid "${name}" is damaged`);
			}
			if (positions.length > 0) {
				solids.push(finish(name, positions.data.slice(0, positions.length)));
			}
			solid = null;
		} else if (!solid && word !== "") {
			return solids; // no text of this kind
		}
	} while (reader.nextLine());
	return solids;
}

/**
 * Normals come from the corners: those that files store are often empty. Single values all the way: a worker reads one
 * file, and its loops run before they have been made quick.
 */
function finish(name: string, positions: Float32Array): Solid {
	const normals = new Float32Array(positions.length);
	const indices = new Uint32Array(positions.length / 3);
	for (let index = 0; index < indices.length; index++) {
		indices[index] = index;
	}
	for (let at = 0; at < positions.length; at += 9) {
		const ux = positions[at + 3]! - positions[at]!;
		const uy = positions[at + 4]! - positions[at + 1]!;
		const uz = positions[at + 5]! - positions[at + 2]!;
		const vx = positions[at + 6]! - positions[at]!;
		const vy = positions[at + 7]! - positions[at + 1]!;
		const vz = positions[at + 8]! - positions[at + 2]!;
		const x = uy * vz - uz * vy;
		const y = uz * vx - ux * vz;
		const z = ux * vy - uy * vx;
		const length = Math.sqrt(x * x + y * y + z * z) || 1;
		for (let vertex = at; vertex < at + 9; vertex += 3) {
			normals[vertex] = x / length;
			normals[vertex + 1] = y / length;
			// From the file's right-handed world to the engine's.
			normals[vertex + 2] = -z / length;
			positions[vertex + 2] = -positions[vertex + 2]!;
		}
	}
	return { name, positions, normals, indices };
}
