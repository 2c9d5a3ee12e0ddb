/*
 * Writes a .gltf text with its geometry embedded as base64. All meshes share the two accessors of
 * a single letter F, so the file grows with its nodes and meshes but not with its vertices.
 */
import { makeLetterF } from "./letter-f.ts";

interface House {
	parts: number;
	/** Of each part. */
	scale?: number;
	/** Between neighbours. */
	distance?: number;
}

/** A .gltf file of walls and panes of glass. All panes have the same name, as in files of architects. */
export function makeHouse({ parts, scale = 1, distance = 1 }: House): string {
	const { positions, indices } = makeLetterF(scale);
	// Floats come first, so that both halves are aligned to the size of their numbers: 72 vertices
	// take 864 bytes, and 108 indices the 216 after them.
	const bytes = Buffer.concat([Buffer.from(Float32Array.from(positions).buffer), Buffer.from(Uint16Array.from(indices).buffer)]);
	const split = positions.length * 4;
	// Node, mesh and position in the row all follow from this number. Every fourth part is glass,
	// beginning with 0: of 6 parts, 0 and 4 are panes.
	const numbers = Array.from({ length: parts }, (_, index) => index);
	return JSON.stringify({
		asset: { version: "2.0" },
		extensionsUsed: ["KHR_materials_transmission"],
		scenes: [{ nodes: numbers }],
		nodes: numbers.map((index) => ({ name: index % 4 ? `wall ${index}` : "pane", mesh: index, translation: [index * distance, 0, 0] })),
		meshes: numbers.map((index) => ({ primitives: [{ attributes: { POSITION: 0 }, indices: 1, material: index % 4 ? 0 : 1 }] })),
		materials: [{ name: "brick" }, { name: "glass", extensions: { KHR_materials_transmission: { transmissionFactor: 1 } } }],
		accessors: [
			{ bufferView: 0, componentType: 5126, count: positions.length / 3, type: "VEC3" },
			{ bufferView: 1, componentType: 5123, count: indices.length, type: "SCALAR" },
		],
		bufferViews: [
			{ buffer: 0, byteLength: split },
			{ buffer: 0, byteOffset: split, byteLength: bytes.length - split },
		],
		buffers: [{ byteLength: bytes.length, uri: `data:application/octet-stream;base64,${bytes.toString("base64")}` }],
	});
}
