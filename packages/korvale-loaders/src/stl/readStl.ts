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
	return new StlReader().finish(bytes);
}

/** Reads the triangles of a binary file while the rest of it is still on its way. */
export class StlReader {
	private _solid: Solid | null = null;
	private _read = 0;
	/** Of all numbers: no longer finite as soon as one of them isn't. */
	private _sum = 0;

	/** `memory` has room for the whole file, of which `length` bytes are there. */
	look(memory: Uint8Array, length: number): void {
		const view = new DataView(memory.buffer, memory.byteOffset, memory.byteLength);
		// Some binary files begin with "solid" too, so their length decides: a text gives far too many triangles here.
		const triangles = length >= headBytes ? view.getUint32(80, true) : 0;
		if (triangles === 0 || memory.length < headBytes + triangles * triangleBytes) {
			return;
		}
		this._solid ??= makeSolid("", new Float32Array(triangles * 9));
		const { positions, normals } = this._solid;
		const there = Math.min(triangles, Math.floor((length - headBytes) / triangleBytes));
		for (; this._read < there; this._read++) {
			const start = headBytes + this._read * triangleBytes + 12;
			for (let value = 0; value < 9; value++) {
				const position = view.getFloat32(start + value * 4, true);
				positions[this._read * 9 + value] = position;
				this._sum += Math.abs(position);
			}
			finishTriangle(positions, normals, this._read * 9);
		}
	}

	finish(file: Uint8Array): Solid[] {
		this.look(file, file.length);
		if (this._solid && this._read * 9 === this._solid.positions.length) {
			if (!Number.isFinite(this._sum)) {
				const damaged = this._solid.positions.findIndex((position) => !Number.isFinite(position));
				throw new Error(`its triangle ${Math.floor(damaged / 9) + 1} has a corner that lies nowhere`);
			}
			return [this._solid];
		}
		const solids = readText(file);
		if (solids.length === 0) {
			throw new Error("it holds no triangles, or is cut off");
		}
		return solids;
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
 * Normals come from the corners: those that files store are often empty. Single values all the way: a worker reads one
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
