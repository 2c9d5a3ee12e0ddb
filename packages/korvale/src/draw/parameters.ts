// Numbers on their way to shaders. Each material, each drawn group and each scene has one block of rows of four numbers;
// the shader reads the rows by name. Changing a value is then a write into an array, whatever the value is.

import { tsl, type Value } from "./shaderWords.ts";

export class Rows<Name extends string> {
	readonly names: readonly Name[];
	private readonly places: Record<string, number> = {};
	private readonly node: Value;

	constructor(names: readonly Name[]) {
		this.names = names;
		for (const [index, name] of names.entries()) {
			this.places[name] = index;
		}
		this.node = tsl.buffer(this.create(), "vec4", names.length);
	}

	create(): Float32Array {
		return new Float32Array(this.names.length * 4);
	}

	/** Where the four numbers of a row begin. */
	at(name: Name): number {
		return this.places[name]! * 4;
	}

	/** The row as a shader reads it. */
	row(name: Name): Value {
		return this.node.element(this.places[name]!);
	}

	/** The block that the next drawn object reads. */
	show(block: Float32Array): void {
		this.node.value = block;
	}
}

export function writeRow(block: Float32Array, at: number, x: number, y: number, z: number, w: number): void {
	block[at] = x;
	block[at + 1] = y;
	block[at + 2] = z;
	block[at + 3] = w;
}

/** Values of a whole scene as one camera sees it. */
export const sceneRows = new Rows([
	/** Colour, mode. */
	"fog",
	/** Start, end, density. */
	"fogRange",
	/** Colour. */
	"ambient",
	/** Number of lights, 1 when colours are written as screens show them, number of clustered lights, exposure. */
	"frame",
	/** Normal and distance; nothing is drawn in front of it. */
	"clipPlane",
]);

/** Values of a group of meshes that are drawn together. */
export const groupRows = new Rows([
	/** Visibility, receives shadows, strength of the overlay. */
	"look",
	/** Colour drawn over it. */
	"overlay",
	/** Colour of lines. */
	"line",
	/** Which lights count: bits, 24 in each number. */
	"lights",
	/** Nothing, nothing, number of vertices, number of shapes. */
	"shapes",
]);
