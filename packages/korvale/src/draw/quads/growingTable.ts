import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import { textureInput } from "../threeInternals/textureInput.ts";
import { tsl, type Value } from "../tsl.ts";

/** A data texture that grows with what it has to hold. Each texel has four numbers. */
export class GrowingTable {
	numbers: Float32Array;
	private texture: DataTexture;
	private readonly node: Value;
	private readonly width: number;

	/** `width`: so many texels in a line. */
	constructor(width: number) {
		this.width = width;
		this.numbers = new Float32Array(width * 4);
		this.texture = this.makeTexture();
		this.node = textureInput(this.texture);
	}

	private makeTexture(): DataTexture {
		return new DataTexture(this.numbers, this.width, this.numbers.length / this.width / 4, RGBAFormat, FloatType);
	}

	/** Tells whether all must be written again. */
	reserve(lines: number): boolean {
		if (lines * this.width * 4 <= this.numbers.length) {
			return false;
		}
		// All of it is uploaded each time, so there is little in reserve.
		const present = this.numbers.length / this.width / 4;
		this.numbers = new Float32Array(Math.max(lines, Math.ceil(present * 1.25)) * this.width * 4);
		this.texture.dispose();
		this.texture = this.makeTexture();
		this.node.value = this.texture;
		return true;
	}

	upload(): void {
		this.texture.needsUpdate = true;
	}

	read(at: Value, line: Value): Value {
		return this.node.load(tsl.ivec2(at, line)).toVar();
	}

	dispose(): void {
		this.texture.dispose();
	}
}
