/*
 * Holds a small table of four-number rows in an array and gives shaders each row by name. Writing
 * a number that differs from the stored one reports a change.
 */
import { noteChange } from "../changes.ts";
import { tsl, type Value } from "../shaderWords.ts";

/** Rows of four numbers for one shader, read by name. */
export class CardValues<Name extends string> {
	private readonly numbers: Float32Array;
	private readonly node: Value;
	private readonly names: readonly Name[];

	constructor(names: readonly Name[]) {
		this.names = names;
		this.numbers = new Float32Array(names.length * 4);
		this.node = tsl.buffer(this.numbers, "vec4", names.length);
	}

	row(name: Name): Value {
		return this.node.element(tsl.int(this.names.indexOf(name)));
	}

	write(name: Name, x: number, y = 0, z = 0, w = 0): void {
		const at = this.names.indexOf(name) * 4;
		for (const [index, number] of [x, y, z, w].entries()) {
			// The array keeps single precision, so an unrounded 0.1 would look changed on each
			// write.
			if (this.numbers[at + index] !== Math.fround(number)) {
				this.numbers[at + index] = number;
				noteChange();
			}
		}
	}
}
