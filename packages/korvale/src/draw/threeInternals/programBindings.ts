// three.js gives the uniform buffers and textures of all programs the same few binding points and texture units. So each
// full-screen pass binds all of them anew, though most passes read the same as in the last frame. Here such programs get
// bindings of their own, as far as the GPU has enough: what is bound there, stays.

import type { WebGPURenderer } from "three/webgpu";
import { internalsOf, type RenderObject, type WebGLBackend } from "./internals.ts";

/** So many binding points and texture units three.js uses by itself. */
const sharedBindings = 16;

/** The bindings of one program. Each list is in the order in which three.js counts. */
export class ProgramBindings {
	readonly buffers: number[] = [];
	readonly textureUnits: number[] = [];
	private readonly blocks: number[] = [];
	private readonly locations: (WebGLUniformLocation | null)[] = [];
	private isInUse = false;

	constructor(
		private readonly backend: WebGLBackend,
		private readonly program: WebGLProgram,
		renderObject: RenderObject,
		free: Record<"buffers" | "textureUnits", number[]>,
	) {
		const gl = backend.gl!; // there are none without it
		for (const { isUniformBuffer, isSampledTexture, name } of renderObject.getBindings().flatMap(({ bindings }) => bindings)) {
			if (isUniformBuffer) {
				this.buffers.push(free.buffers.pop() ?? this.buffers.length);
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
		const { backend, program, blocks, locations } = this;
		backend.state.useProgram(program);
		for (const [index, block] of blocks.entries()) {
			backend.gl!.uniformBlockBinding(program, block, isInUse ? this.buffers[index]! : index);
		}
		for (const [index, location] of locations.entries()) {
			backend.gl!.uniform1i(location, isInUse ? this.textureUnits[index]! : index);
		}
	}
}

const known = new WeakMap<WebGLBackend, (renderObject: RenderObject) => ProgramBindings>();

/** Patches the renderer so that programs can keep bindings of their own. With WebGPU there are none. */
export function patchBindings(renderer: WebGPURenderer): void {
	const { backend } = internalsOf(renderer);
	const { gl, draw, destroyPipeline } = backend;
	if (!gl) {
		return;
	}
	const owners = new Map<WebGLProgram, ProgramBindings>();
	const listFree = (count: number) => Array.from({ length: Math.max(0, count - sharedBindings) }, (_, index) => sharedBindings + index);
	const free = {
		buffers: listFree(gl.getParameter(gl.MAX_UNIFORM_BUFFER_BINDINGS)),
		textureUnits: listFree(gl.getParameter(gl.MAX_COMBINED_TEXTURE_IMAGE_UNITS)),
	};
	backend.draw = (renderObject, info) => {
		// three.js binds all that is read to the shared ones.
		owners.get(backend.get(renderObject.pipeline).programGPU)?.use(false);
		draw.call(backend, renderObject, info);
	};
	backend.destroyPipeline = (pipeline) => {
		const program = backend.get(pipeline).programGPU;
		const bindings = owners.get(program);
		owners.delete(program);
		for (const kind of ["buffers", "textureUnits"] as const) {
			free[kind].push(...(bindings?.[kind].filter((binding) => binding >= sharedBindings) ?? []));
		}
		destroyPipeline.call(backend, pipeline);
	};
	known.set(backend, (renderObject) => {
		const program = backend.get(renderObject.pipeline).programGPU;
		const bindings = owners.get(program) ?? new ProgramBindings(backend, program, renderObject, free);
		owners.set(program, bindings);
		return bindings;
	});
}

/** Those of the program that was drawn last. */
export const findOwnBindings = (backend: WebGLBackend, renderObject: RenderObject): ProgramBindings | null =>
	known.get(backend)?.(renderObject) ?? null;
