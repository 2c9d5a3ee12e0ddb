import {
	BufferAttribute,
	DynamicDrawUsage,
	InstancedBufferGeometry,
	InstancedInterleavedBuffer,
	InterleavedBufferAttribute,
} from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";
import { QuadPasses } from "./quadPasses.ts";
import type { Quad, QuadLook } from "./quadShader.ts";

/** Values of one quad: position and rotation; width, height and offset; part of the texture; colour. */
const numbersPerQuad = 16;

const attributeNames = ["quadPosition", "quadSize", "quadPart", "quadColor"] as const;

function readQuad(): Quad {
	const [position, size, part, color] = attributeNames.map((name) => tsl.attribute(name, "vec4")) as [Value, Value, Value, Value];
	return { corner: tsl.positionGeometry, position, size, offset: size.zw, part, color };
}

/** Each instance of it becomes a quad of its own in the shader. */
function makeQuad(): InstancedBufferGeometry {
	const geometry = new InstancedBufferGeometry();
	geometry.setAttribute("position", new BufferAttribute(new Float32Array([-0.5, -0.5, 0, 0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0]), 3));
	geometry.setIndex([0, 1, 2, 0, 2, 3]);
	return geometry;
}

/** Thousands of billboards, drawn with one call. */
export class InstancedQuads {
	/** Fill it, then call `write`. */
	readonly next = new Float32Array(numbersPerQuad);
	private numbers = new Float32Array(0);
	private hasChanged = false;
	private buffer: InstancedInterleavedBuffer | null = null;
	private geometry = makeQuad();
	private readonly passes = new QuadPasses(readQuad);
	readonly drawn = this.passes.drawn;
	readonly middle = this.passes.middle;

	/** Makes room for so many quads. */
	reserve(count: number): void {
		if (this.numbers.length >= count * numbersPerQuad) {
			return;
		}
		this.geometry.dispose();
		this.numbers = new Float32Array(Math.max(64, 2 ** Math.ceil(Math.log2(count))) * numbersPerQuad);
		this.buffer = new InstancedInterleavedBuffer(this.numbers, numbersPerQuad);
		this.buffer.setUsage(DynamicDrawUsage);
		this.geometry = makeQuad();
		for (const [index, name] of attributeNames.entries()) {
			this.geometry.setAttribute(name, new InterleavedBufferAttribute(this.buffer, 4, index * 4));
		}
	}

	/** Takes over one quad. Values are compared with those drawn last: while nothing moves, no new frame is needed. */
	write(index: number): void {
		const { next, numbers } = this;
		const at = index * numbersPerQuad;
		for (let number = 0; number < numbersPerQuad; number++) {
			if (numbers[at + number] !== next[number]) {
				numbers[at + number] = next[number]!;
				this.hasChanged = true;
			}
		}
	}

	/** Draws the first `count` quads from now on. */
	show(count: number, look: QuadLook): void {
		if (this.hasChanged || this.geometry.instanceCount !== count) {
			this.findMiddle(count);
		}
		if (this.hasChanged && this.buffer) {
			this.buffer.clearUpdateRanges();
			this.buffer.addUpdateRange(0, count * numbersPerQuad);
			this.buffer.needsUpdate = true;
			this.hasChanged = false;
		}
		this.geometry.instanceCount = count;
		this.passes.show(this.geometry, count > 0, [look]);
	}

	private findMiddle(count: number): void {
		const { numbers } = this;
		let [x, y, z] = [0, 0, 0];
		for (let at = 0; at < count * numbersPerQuad; at += numbersPerQuad) {
			x += numbers[at]!;
			y += numbers[at + 1]!;
			z += numbers[at + 2]!;
		}
		this.passes.middle.set(x, y, z).scaleInPlace(1 / Math.max(count, 1));
	}

	dispose(): void {
		this.geometry.dispose();
		this.passes.dispose();
	}
}
