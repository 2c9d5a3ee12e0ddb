import type { Camera } from "../../cameras/index.ts";
import { noteChange } from "../changes.ts";
import { DepthOrder } from "../depthOrder.ts";
import { tsl, type Value } from "../tsl.ts";
import { GrowingTable } from "./growingTable.ts";
import { QuadPasses } from "./quadPasses.ts";
import type { Quad, QuadLook } from "./quadShader.ts";
import { readQuadCorner, VertexIdQuads } from "./vertexIdQuads.ts";

/** Of each quad: position and rotation; width, height and offset; part of the texture; colour. */
const texelsPerQuad = 4;
const numbersPerQuad = texelsPerQuad * 4;
const quadsInLine = 256;

/** Thousands of billboards, drawn with one call, the farthest first. */
export class SortedQuads {
	/** Fill it, then call `write`. */
	readonly next = new Float32Array(numbersPerQuad);
	private readonly table = new GrowingTable(quadsInLine * texelsPerQuad);
	private readonly order = new DepthOrder(quadsInLine);
	private readonly quads = new VertexIdQuads();
	private readonly passes = new QuadPasses(() => this.readQuad());
	readonly drawn = this.passes.drawn;
	readonly middle = this.passes.middle;
	private count = 0;
	private hasChanged = false;
	/** The camera's direction for which they were sorted last. */
	private sortedAlong: readonly [number, number, number] = [0, 0, 0];

	/** Makes room for so many quads. */
	reserve(count: number): void {
		this.table.reserve(Math.ceil(count / quadsInLine));
	}

	/** Takes over one quad. Values are compared with those drawn last: while nothing moves, no new frame is needed. */
	write(index: number): void {
		const { next } = this;
		const { numbers } = this.table;
		const at = index * numbersPerQuad;
		for (let number = 0; number < numbersPerQuad; number++) {
			if (numbers[at + number] !== next[number]) {
				numbers[at + number] = next[number]!;
				this.hasChanged = true;
			}
		}
	}

	/** Draws the first `count` quads from now on. */
	show(count: number, look: QuadLook, camera: Camera): void {
		const areOthers = this.hasChanged || this.count !== count;
		if (this.hasChanged) {
			this.table.upload();
			noteChange();
			this.hasChanged = false;
		}
		if (areOthers) {
			this.count = this.quads.count = count;
			this.findMiddle();
		}
		this.sort(camera, areOthers);
		this.passes.show(this.quads.geometry, count > 0, [look]);
	}

	private sort(camera: Camera, areOthers: boolean): void {
		const { m } = camera.getWorldMatrix();
		const [x, y, z] = [m[8]!, m[9]!, m[10]!];
		const { count, order, sortedAlong } = this;
		if (areOthers || x !== sortedAlong[0] || y !== sortedAlong[1] || z !== sortedAlong[2]) {
			this.sortedAlong = [x, y, z];
			order.reserve(count);
			order.measure(this.table.numbers, numbersPerQuad, 0, count, [x, y, z, 0]);
			order.sort(count);
		}
	}

	private findMiddle(): void {
		const { count } = this;
		const { numbers } = this.table;
		let [x, y, z] = [0, 0, 0];
		for (let at = 0; at < count * numbersPerQuad; at += numbersPerQuad) {
			x += numbers[at]!;
			y += numbers[at + 1]!;
			z += numbers[at + 2]!;
		}
		this.middle.set(x, y, z).scaleInPlace(1 / Math.max(count, 1));
	}

	private readQuad(): Quad {
		const { int } = tsl;
		const { quad, corner } = readQuadCorner();
		const inLine = (index: Value) => {
			const line = index.div(int(quadsInLine)).toVar();
			return { line, at: index.sub(line.mul(int(quadsInLine))) };
		};
		const drawn = inLine(quad);
		const stored = inLine(int(this.order.read(drawn.at, drawn.line).add(0.5)).toVar());
		const first = stored.at.mul(int(texelsPerQuad)).toVar();
		const [position, size, part, color] = [0, 1, 2, 3].map((texel) => this.table.read(first.add(int(texel)), stored.line)) as [
			Value,
			Value,
			Value,
			Value,
		];
		return { corner, position, size, offset: size.zw, part, color };
	}

	dispose(): void {
		this.table.dispose();
		this.order.dispose();
		this.quads.dispose();
		this.passes.dispose();
	}
}
