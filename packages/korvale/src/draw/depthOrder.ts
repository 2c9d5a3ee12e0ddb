// The order in which splats and sprites are drawn: the farthest first. A counting sort, since the camera moves with every frame.

import { DataTexture, FloatType, RedFormat } from "three/webgpu";
import { textureInput } from "./threeInternals/textureInput.ts";
import { tsl, type Value } from "./tsl.ts";

const levels = 1 << 16;

/** A table of indices. Cameras that alternate give it another order each time, so that alone doesn't count as a change. */
export class DepthOrder {
	private readonly width: number;
	private readonly counts = new Uint32Array(levels + 1);
	private depths: Float32Array;
	private order: Float32Array;
	private texture: DataTexture;
	private readonly node: Value;

	/** `width`: so many indices in a line. */
	constructor(width: number) {
		this.width = width;
		this.depths = new Float32Array(width);
		this.order = new Float32Array(width);
		this.texture = this.makeTexture();
		this.node = textureInput(this.texture);
	}

	private makeTexture(): DataTexture {
		return new DataTexture(this.order, this.width, this.order.length / this.width, RedFormat, FloatType);
	}

	/** Makes room for so many. They must all be sorted then. */
	reserve(count: number): void {
		if (count > this.order.length) {
			const size = Math.ceil(count / this.width) * this.width;
			this.depths = new Float32Array(size);
			this.order = new Float32Array(size);
			this.texture.dispose();
			this.texture = this.makeTexture();
			this.node.value = this.texture;
		}
	}

	/** Measures some of them: `plane` gives the depth of a position, as factors of x, y, z and 1. */
	measure(positions: Float32Array, stride: number, first: number, count: number, plane: readonly [number, number, number, number]): void {
		const [x, y, z, w] = plane;
		const { depths } = this;
		for (let index = first, at = first * stride; index < first + count; index++, at += stride) {
			depths[index] = positions[at]! * x + positions[at + 1]! * y + positions[at + 2]! * z + w;
		}
	}

	/** Sorts the first `count`. Those at the same depth keep their order. */
	sort(count: number): void {
		const { depths, counts, order } = this;
		let [nearest, farthest] = [Infinity, -Infinity];
		for (let index = 0; index < count; index++) {
			const depth = depths[index]!;
			nearest = Math.min(nearest, depth);
			farthest = Math.max(farthest, depth);
		}
		const scale = (levels - 1) / Math.max(farthest - nearest, 1e-9);
		// Also a whole number where a script has set a position that is none.
		const levelOf = (index: number) => ((farthest - depths[index]!) * scale) | 0;
		counts.fill(0);
		for (let index = 0; index < count; index++) {
			counts[1 + levelOf(index)]!++;
		}
		for (let level = 1; level <= levels; level++) {
			counts[level]! += counts[level - 1]!;
		}
		for (let index = 0; index < count; index++) {
			order[counts[levelOf(index)]!++] = index;
		}
		order.fill(-1, count);
		this.texture.needsUpdate = true;
	}

	/** The index at this place of the order; below zero where there is none. */
	read(at: Value, line: Value): Value {
		return this.node.load(tsl.ivec2(at, line)).x;
	}

	dispose(): void {
		this.texture.dispose();
	}
}
