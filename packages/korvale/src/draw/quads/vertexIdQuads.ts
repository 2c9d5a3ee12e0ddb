// Quads without vertex data: the index of a vertex says to which quad it belongs, and which corner it is. Software rendering
// does this many times faster than it draws instances of one quad.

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

/** The index of the quad, and the position of the vertex in it, from -0.5 to 0.5 in both directions. */
export function readQuadCorner(): { quad: Value; corner: Value } {
	const { int } = tsl;
	const vertex = int(tsl.vertexIndex).toVar();
	const quad = vertex.div(int(verticesPerQuad)).toVar();
	const number = vertex.sub(quad.mul(int(verticesPerQuad))).toVar();
	const isOneOf = (first: number, second: number, third: number) =>
		tsl.select(number.equal(int(first)).or(number.equal(int(second)), number.equal(int(third))), 0.5, -0.5);
	return { quad, corner: tsl.vec2(isOneOf(1, 2, 4), isOneOf(2, 4, 5)).toVar() };
}
