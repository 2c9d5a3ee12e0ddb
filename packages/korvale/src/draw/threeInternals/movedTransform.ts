// Uploading even a little of a data texture takes the page longer than all else that it does for the frame of a small scene.
// So while one mesh alone moves, its transform goes along as a uniform, and the upload waits until more has changed.

import { code, glslFn } from "three/tsl";
import type { DataTexture, Texture, WebGPURenderer } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import { transformRows } from "../valueTable.ts";
import { detailsOf, internalsOf, usesWebGL, type WebGLBackend } from "./internals.ts";

/** Rows of the transform; the fourth column of the uniform says whose it is. */
const rows = ["x", "y", "z"] as const;
const numbersInTransform = rows.length * 4;
const numbersInEntry = transformRows.names.length * 4;

const chooseTransform = glslFn(
	"vec4 chooseTransform(int entry, int row, vec4 known) { return int(movedTransform[3].x) == entry + 1 ? movedTransform[row] : known; }",
	[code("uniform mat4 movedTransform;")],
) as unknown as (entry: Value, row: Value, known: Value) => Value;

/** A row of the world matrix, from the uniform or the table. */
export function readTransformRow(name: (typeof rows)[number]): Value {
	return tsl.Fn((_inputs, builder) => {
		const known = transformRows.row(name);
		return usesWebGL(detailsOf(builder).renderer) ? chooseTransform(transformRows.entry(), tsl.int(rows.indexOf(name)), known) : known;
	})();
}

const noTransform = new Float32Array(16);

/** The one transform that a program gets as a uniform, not from the table. */
export class MovedTransform {
	private readonly backend: WebGLBackend;
	private readonly numbers = new Float32Array(16);
	private program: WebGLProgram | null = null;
	private location: WebGLUniformLocation | null = null;
	private isWritten = false;
	/** Of the table, when the uniform was set. */
	private version = -1;

	constructor(renderer: WebGPURenderer) {
		this.backend = internalsOf(renderer).backend;
		const { backend } = this;
		if (backend.gl) {
			const { draw, destroyPipeline } = backend;
			// What three.js draws may have the same program, but other tables.
			backend.draw = (renderObject, info) => {
				this.forget();
				draw.call(backend, renderObject, info);
			};
			// Later the uniform of its program could not be reset any more.
			backend.destroyPipeline = (pipeline) => {
				this.forget();
				destroyPipeline.call(backend, pipeline);
			};
		}
	}

	/** Gives the program the transform that waits for its upload. False when more than one waits. */
	write(program: WebGLProgram, texture: Texture): boolean {
		if (this.isWritten && this.program === program && this.version === texture.version) {
			return true;
		}
		const { start, count } = texture.updateRanges[0]!; // asked for tables with a waiting part only
		const first = start - (start % numbersInEntry);
		if (start + count > first + numbersInTransform) {
			return false;
		}
		const gl = this.backend.gl!; // nothing is repeated without it
		if (this.program !== program) {
			this.program = program;
			this.location = gl.getUniformLocation(program, "movedTransform");
		}
		this.backend.state.useProgram(program);
		const { numbers } = this;
		const { data } = (texture as DataTexture).image as { data: Float32Array }; // as all tables have
		for (let index = 0; index < numbersInTransform; index++) {
			numbers[index] = data[first + index]!;
		}
		numbers[numbersInTransform] = first / numbersInEntry + 1;
		gl.uniformMatrix4fv(this.location, false, numbers);
		this.version = texture.version;
		this.isWritten = true;
		return true;
	}

	/** From now on the table counts. */
	forget(): void {
		if (this.isWritten) {
			this.isWritten = false;
			this.backend.state.useProgram(this.program!);
			this.backend.gl!.uniformMatrix4fv(this.location, false, noTransform);
		}
	}
}
