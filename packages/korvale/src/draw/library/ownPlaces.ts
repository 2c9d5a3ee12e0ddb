// The library lets all programs read their numbers and pictures at the same few places. So with each full-screen pass all of
// these change hands, though most passes read the same as for the last picture. Here such programs get places of their own,
// as far as the graphics card has enough: what lies there, stays.

import type { WebGPURenderer } from "three/webgpu";
import { type Binding, insideOf, type Prepared, type WebGLSide } from "./inside.ts";

/** Which places the library uses by itself. */
const commonPlaces = 16;

interface Owner {
	/** In the order in which the library counts them. */
	readonly numbers: { readonly block: number; readonly place: number }[];
	readonly pictures: { readonly location: WebGLUniformLocation; readonly place: number }[];
	/** The program reads there at present. */
	isAtHome: boolean;
}

export interface Places {
	readonly numbers: readonly number[];
	readonly pictures: readonly number[];
}

class OwnPlaces {
	private readonly owners = new Map<WebGLProgram, Owner>();
	private readonly free: { numbers: number[]; pictures: number[] };

	constructor(private readonly side: WebGLSide) {
		const { draw, destroyPipeline } = side;
		const gl = side.gl!; // asked for where it draws only
		const listFree = (count: number) => Array.from({ length: Math.max(0, count - commonPlaces) }, (_, index) => commonPlaces + index);
		this.free = {
			numbers: listFree(gl.getParameter(gl.MAX_UNIFORM_BUFFER_BINDINGS)),
			pictures: listFree(gl.getParameter(gl.MAX_COMBINED_TEXTURE_IMAGE_UNITS)),
		};
		// What the library draws itself has all in the common places.
		side.draw = (prepared, info) => {
			const program = side.get(prepared.pipeline).programGPU;
			const owner = this.owners.get(program);
			if (owner?.isAtHome) {
				this.point(program, owner, false);
			}
			draw.call(side, prepared, info);
		};
		side.destroyPipeline = (pipeline) => {
			this.forget(side.get(pipeline).programGPU);
			destroyPipeline.call(side, pipeline);
		};
	}

	take(prepared: Prepared): Places {
		const program = this.side.get(prepared.pipeline).programGPU;
		let owner = this.owners.get(program);
		if (!owner) {
			owner = this.welcome(
				program,
				prepared.getBindings().flatMap(({ bindings }) => bindings),
			);
			this.owners.set(program, owner);
		}
		this.point(program, owner, true);
		return { numbers: owner.numbers.map(({ place }) => place), pictures: owner.pictures.map(({ place }) => place) };
	}

	private welcome(program: WebGLProgram, bindings: readonly Binding[]): Owner {
		const gl = this.side.gl!; // see above
		const owner: Owner = { numbers: [], pictures: [], isAtHome: false };
		for (const { isUniformBuffer, isSampledTexture, name } of bindings) {
			if (isUniformBuffer) {
				const place = this.free.numbers.pop() ?? owner.numbers.length;
				owner.numbers.push({ block: gl.getUniformBlockIndex(program, name), place });
			} else if (isSampledTexture) {
				const place = this.free.pictures.pop() ?? owner.pictures.length;
				owner.pictures.push({ location: gl.getUniformLocation(program, name)!, place }); // it was drawn with it
			}
		}
		return owner;
	}

	private point(program: WebGLProgram, owner: Owner, isAtHome: boolean): void {
		const gl = this.side.gl!; // see above
		this.side.state.useProgram(program);
		owner.isAtHome = isAtHome;
		for (const [index, { block, place }] of owner.numbers.entries()) {
			gl.uniformBlockBinding(program, block, isAtHome ? place : index);
		}
		for (const [index, { location, place }] of owner.pictures.entries()) {
			gl.uniform1i(location, isAtHome ? place : index);
		}
	}

	private forget(program: WebGLProgram): void {
		const owner = this.owners.get(program);
		for (const kind of ["numbers", "pictures"] as const) {
			this.free[kind].push(...(owner?.[kind] ?? []).map(({ place }) => place).filter((place) => place >= commonPlaces));
		}
		this.owners.delete(program);
	}
}

const all = new WeakMap<WebGLSide, OwnPlaces>();

/** Teaches the renderer to leave programs their places. Where it uses WebGPU, there are none. */
export function learnOwnPlaces(renderer: WebGPURenderer): void {
	const { backend: side } = insideOf(renderer);
	if (side.gl) {
		all.set(side, new OwnPlaces(side));
	}
}

/** Lets the program that was drawn last read at places of its own, if there are any. */
export const takeOwnPlaces = (side: WebGLSide, prepared: Prepared): Places | undefined => all.get(side)?.take(prepared);
