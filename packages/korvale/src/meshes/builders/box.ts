import { VertexData } from "../vertexData.ts";
import { buildNet, orient } from "./surface.ts";

export interface BoxOptions {
	/** All three at once; each can be given on its own. */
	size?: number;
	width?: number;
	height?: number;
	depth?: number;
	sideOrientation?: number;
}

/** Normal, and what runs to the right and up for whoever looks at the side. */
const sides = [
	{ normal: [0, 0, -1], right: [1, 0, 0], up: [0, 1, 0] },
	{ normal: [0, 0, 1], right: [-1, 0, 0], up: [0, 1, 0] },
	{ normal: [1, 0, 0], right: [0, 0, 1], up: [0, 1, 0] },
	{ normal: [-1, 0, 0], right: [0, 0, -1], up: [0, 1, 0] },
	{ normal: [0, 1, 0], right: [1, 0, 0], up: [0, 0, 1] },
	{ normal: [0, -1, 0], right: [1, 0, 0], up: [0, 0, -1] },
];

export function CreateBoxVertexData(options: BoxOptions = {}): VertexData {
	const { size = 1, sideOrientation } = options;
	const half = [options.width ?? size, options.height ?? size, options.depth ?? size].map((length) => length / 2);
	const faces = sides.map(({ normal, right, up }) =>
		buildNet(1, 1, (u, v, writer) => {
			const [x, y, z] = half.map((length, axis) => length * (normal[axis] + (u * 2 - 1) * right[axis] + (v * 2 - 1) * up[axis]));
			writer.add(x, y, z, normal[0], normal[1], normal[2], u, v);
		}),
	);
	return orient(new VertexData().merge(faces), sideOrientation);
}
