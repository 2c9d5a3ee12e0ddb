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

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength);

export function readStl(bytes: Uint8Array): Solid[] {
	const binary = BinaryStl.open(bytes, bytes.length);
	if (binary) {
		binary.add(bytes);
		return binary.finish();
	}
	const solids = readText(bytes);
	if (solids.length === 0) {
		throw new Error("it holds no triangles, or is cut off");
	}
	return solids;
}

/** A binary file, whose triangles are read part by part: the rest can still be on its way. */
export class BinaryStl {
	private readonly _solid: Solid;
	private _read = 0;
	/** Of all numbers: no longer finite as soon as one of them isn't. */
	private _sum = 0;
	private _head = headBytes;
	/** A triangle of which the last part had only the beginning. */
	private readonly _begun = new Uint8Array(triangleBytes);
	private _begunBytes = 0;

	private constructor(private readonly _triangles: number) {
		this._solid = makeSolid("", new Float32Array(_triangles * 9));
	}

	/** Null for a text. `start`: the first part, which has to be added too. */
	static open(start: Uint8Array, size: number): BinaryStl | null {
		// Some binary files begin with "solid" too, so their size decides: a text gives far too many triangles here.
		const triangles = start.length >= headBytes ? viewOf(start).getUint32(80, true) : 0;
		return triangles > 0 && size >= headBytes + triangles * triangleBytes ? new BinaryStl(triangles) : null;
	}

	add(part: Uint8Array): void {
		let at = this._head;
		this._head = 0;
		if (this._begunBytes > 0) {
			const missing = part.subarray(at, at + triangleBytes - this._begunBytes);
			this._begin(missing);
			at += missing.length;
			if (this._begunBytes < triangleBytes) {
				return;
			}
			this._readTriangles(this._begun, 0);
			this._begunBytes = 0;
		}
		at = this._readTriangles(part, at);
		if (this._read < this._triangles) {
			this._begin(part.subarray(at));
		}
	}

	private _begin(bytes: Uint8Array): void {
		this._begun.set(bytes, this._begunBytes);
		this._begunBytes += bytes.length;
	}

	/** Returns where it has stopped. */
	private _readTriangles(bytes: Uint8Array, start: number): number {
		const view = viewOf(bytes);
		const { positions, normals } = this._solid;
		let at = start;
		for (; this._read < this._triangles && at + triangleBytes <= bytes.length; at += triangleBytes) {
			const first = this._read++ * 9;
			for (let value = 0; value < 9; value++) {
				// Behind the stored normal.
				const position = view.getFloat32(at + 12 + value * 4, true);
				positions[first + value] = position;
				this._sum += Math.abs(position);
			}
			finishTriangle(positions, normals, first);
		}
		return at;
	}

	finish(): Solid[] {
		if (this._read < this._triangles) {
			throw new Error("it is cut off");
		}
		if (!Number.isFinite(this._sum)) {
			const damaged = this._solid.positions.findIndex((position) => !Number.isFinite(position));
			throw new Error(`its triangle ${Math.floor(damaged / 9) + 1} has an invalid vertex`);
		}
		return [this._solid];
	}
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
				const finished = makeSolid(name, positions.data.slice(0, positions.length));
				for (let at = 0; at < positions.length; at += 9) {
					finishTriangle(finished.positions, finished.normals, at);
				}
				solids.push(finished);
			}
			solid = null;
		} else if (!solid && word !== "") {
			return solids; // no text of this kind
		}
	} while (reader.nextLine());
	return solids;
}

function makeSolid(name: string, positions: Float32Array): Solid {
	const indices = new Uint32Array(positions.length / 3);
	for (let index = 0; index < indices.length; index++) {
		indices[index] = index;
	}
	return { name, positions, normals: new Float32Array(positions.length), indices };
}

/**
 * Normals are computed from the vertices: those that files store are often empty. Single values all the way: a worker reads one
 * file, and its loops run before they have been made quick.
 */
function finishTriangle(positions: Float32Array, normals: Float32Array, at: number): void {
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
