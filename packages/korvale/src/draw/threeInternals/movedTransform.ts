// Sending even a little of a table takes the page longer than all else that it does for the picture of a small scene. So
// while one thing alone moves, its place goes along with the draw, and the table waits until more has changed.

import { code, glslFn } from "three/tsl";
import type { DataTexture, Texture, WebGPURenderer } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import { transformRows } from "../valueTable.ts";
import { detailsOf, internalsOf, usesWebGL, type WebGLSide } from "./internals.ts";

/** Of a place; the fourth column of the matrix says whose it is. */
const rows = ["x", "y", "z"] as const;
const numbersInPlace = rows.length * 4;
const numbersInEntry = transformRows.names.length * 4;

const chooseTransform = glslFn(
	"vec4 chooseTransform(int entry, int row, vec4 known) { return int(movedTransform[3].x) == entry + 1 ? movedTransform[row] : known; }",
	[code("uniform mat4 movedTransform;")],
) as unknown as (entry: Value, row: Value, known: Value) => Value;

/** Where something stands, as the table or the draw tells it. */
export function readTransformRow(name: (typeof rows)[number]): Value {
	return tsl.Fn((_inputs, builder) => {
		const known = transformRows.row(name);
		return usesWebGL(detailsOf(builder).renderer) ? chooseTransform(transformRows.entry(), tsl.int(rows.indexOf(name)), known) : known;
	})();
}

const nobody = new Float32Array(16);

/** The one place that a program knows from elsewhere than the table. */
export class MovedTransform {
	private readonly side: WebGLSide;
	private readonly numbers = new Float32Array(16);
	private program: WebGLProgram | null = null;
	private location: WebGLUniformLocation | null = null;
	private isTold = false;
	/** Of the table, when the place was told. */
	private version = -1;

	constructor(renderer: WebGPURenderer) {
		this.side = internalsOf(renderer).backend;
		const { side } = this;
		if (side.gl) {
			const { draw, destroyPipeline } = side;
			// What the library draws may have the same program, but other tables.
			side.draw = (prepared, info) => {
				this.forget();
				draw.call(side, prepared, info);
			};
			// Later its program could not be told any more.
			side.destroyPipeline = (pipeline) => {
				this.forget();
				destroyPipeline.call(side, pipeline);
			};
		}
	}

	/** Tells the program what waits to be sent. False when that is more than one place. */
	tell(program: WebGLProgram, texture: Texture): boolean {
		if (this.isTold && this.program === program && this.version === texture.version) {
			return true;
		}
		const { start, count } = texture.updateRanges[0]!; // asked for tables with a waiting part only
		const first = start - (start % numbersInEntry);
		if (start + count > first + numbersInPlace) {
			return false;
		}
		const gl = this.side.gl!; // nothing is repeated without it
		if (this.program !== program) {
			this.program = program;
			this.location = gl.getUniformLocation(program, "movedTransform");
		}
		this.side.state.useProgram(program);
		const { numbers } = this;
		const { data } = (texture as DataTexture).image as { data: Float32Array }; // as all tables have
		for (let index = 0; index < numbersInPlace; index++) {
			numbers[index] = data[first + index]!;
		}
		numbers[numbersInPlace] = first / numbersInEntry + 1;
		gl.uniformMatrix4fv(this.location, false, numbers);
		this.version = texture.version;
		this.isTold = true;
		return true;
	}

	/** From now on the table counts. */
	forget(): void {
		if (this.isTold) {
			this.isTold = false;
			this.side.state.useProgram(this.program!);
			this.side.gl!.uniformMatrix4fv(this.location, false, nobody);
		}
	}
}
