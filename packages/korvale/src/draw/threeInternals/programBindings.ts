// three.js gives the uniform buffers and textures of all programs the same few binding points and texture units. So each
// full-screen pass binds all of them anew, though most passes read the same as in the last frame. Here such programs get
// bindings of their own, as far as the GPU has enough: what is bound there, stays.

import type { WebGPURenderer } from "three/webgpu";
import { internalsOf, type Prepared, type WebGLSide } from "./internals.ts";

/** So many binding points and texture units three.js uses by itself. */
const sharedBindings = 16;

/** The bindings of one program. Each list is in the order in which three.js counts. */
export class ProgramBindings {
	readonly numbers: number[] = [];
	readonly textureUnits: number[] = [];
	private readonly blocks: number[] = [];
	private readonly locations: (WebGLUniformLocation | null)[] = [];
	private isInUse = false;

	constructor(
		private readonly side: WebGLSide,
		private readonly program: WebGLProgram,
		prepared: Prepared,
		free: Record<"numbers" | "textureUnits", number[]>,
	) {
		const gl = side.gl!; // there are none without it
		for (const { isUniformBuffer, isSampledTexture, name } of prepared.getBindings().flatMap(({ bindings }) => bindings)) {
			if (isUniformBuffer) {
				this.numbers.push(free.numbers.pop() ?? this.numbers.length);
				this.blocks.push(gl.getUniformBlockIndex(program, name));
			} else if (isSampledTexture) {
				this.textureUnits.push(free.textureUnits.pop() ?? this.textureUnits.length);
				this.locations.push(gl.getUniformLocation(program, name));
			}
		}
	}

	/** Lets the program read its own bindings, or the shared ones. */
	use(isInUse: boolean): void {
		if (this.isInUse === isInUse) {
			return;
		}
		this.isInUse = isInUse;
		const { side, program, blocks, locations } = this;
		side.state.useProgram(program);
		for (const [index, block] of blocks.entries()) {
			side.gl!.uniformBlockBinding(program, block, isInUse ? this.numbers[index]! : index);
		}
		for (const [index, location] of locations.entries()) {
			side.gl!.uniform1i(location, isInUse ? this.textureUnits[index]! : index);
		}
	}
}

const known = new WeakMap<WebGLSide, (prepared: Prepared) => ProgramBindings>();

/** Patches the renderer so that programs can keep bindings of their own. With WebGPU there are none. */
export function patchBindings(renderer: WebGPURenderer): void {
	const { backend: side } = internalsOf(renderer);
	const { gl, draw, destroyPipeline } = side;
	if (!gl) {
		return;
	}
	const owners = new Map<WebGLProgram, ProgramBindings>();
	const listFree = (count: number) => Array.from({ length: Math.max(0, count - sharedBindings) }, (_, index) => sharedBindings + index);
	const free = {
		numbers: listFree(gl.getParameter(gl.MAX_UNIFORM_BUFFER_BINDINGS)),
		textureUnits: listFree(gl.getParameter(gl.MAX_COMBINED_TEXTURE_IMAGE_UNITS)),
	};
	side.draw = (prepared, info) => {
		// three.js binds all that is read to the shared ones.
		owners.get(side.get(prepared.pipeline).programGPU)?.use(false);
		draw.call(side, prepared, info);
	};
	side.destroyPipeline = (pipeline) => {
		const program = side.get(pipeline).programGPU;
		const bindings = owners.get(program);
		owners.delete(program);
		for (const kind of ["numbers", "textureUnits"] as const) {
			free[kind].push(...(bindings?.[kind].filter((binding) => binding >= sharedBindings) ?? []));
		}
		destroyPipeline.call(side, pipeline);
	};
	known.set(side, (prepared) => {
		const program = side.get(prepared.pipeline).programGPU;
		const bindings = owners.get(program) ?? new ProgramBindings(side, program, prepared, free);
		owners.set(program, bindings);
		return bindings;
	});
}

/** Those of the program that was drawn last. */
export const findOwnBindings = (side: WebGLSide, prepared: Prepared): ProgramBindings | null => known.get(side)?.(prepared) ?? null;
