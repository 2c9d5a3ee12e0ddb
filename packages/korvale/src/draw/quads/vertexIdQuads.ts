// Squares without any corners of their own: the number of a corner says to which square it belongs, and where it lies there.
// Software that draws without a graphics card does this many times faster than it draws copies of one square.

import { BufferGeometry } from "three/webgpu";
import { tsl, type Value } from "../tsl.ts";

/** Two triangles. */
const verticesPerQuad = 6;

export class VertexIdQuads {
	readonly geometry = new BufferGeometry();

	set count(count: number) {
		this.geometry.setDrawRange(0, count * verticesPerQuad);
	}

	dispose(): void {
		this.geometry.dispose();
	}
}

/** The number of the square, and the place of the corner, from -0.5 to 0.5 in both directions. */
export function readQuadCorner(): { quad: Value; corner: Value } {
	const { int } = tsl;
	const vertex = int(tsl.vertexIndex).toVar();
	const quad = vertex.div(int(verticesPerQuad)).toVar();
	const number = vertex.sub(quad.mul(int(verticesPerQuad))).toVar();
	const isOneOf = (first: number, second: number, third: number) =>
		tsl.select(number.equal(int(first)).or(number.equal(int(second)), number.equal(int(third))), 0.5, -0.5);
	return { quad, corner: tsl.vec2(isOneOf(1, 2, 4), isOneOf(2, 4, 5)).toVar() };
}
