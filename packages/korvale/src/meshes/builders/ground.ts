import type { Color3 } from "../../maths/color.ts";
import { VertexData } from "../vertexData.ts";
import { buildGrid, countOf } from "./surface.ts";

export interface GroundOptions {
	/** Along x. */
	width?: number;
	/** Along z. */
	height?: number;
	/** Cells in each direction. */
	subdivisions?: number;
}

export interface HeightMapOptions extends GroundOptions {
	minHeight?: number;
	maxHeight?: number;
	/** Weights of the red, green and blue channel. */
	colorFilter?: Color3;
	/** Pixels with less alpha than this (0 to 255) lie at `minHeight`. */
	alphaFilter?: number;
	/** RGBA values from 0 to 255, row by row from the top. Deep images have fractions. */
	buffer: ArrayLike<number>;
	bufferWidth: number;
	bufferHeight: number;
}

/** Lies level and faces up; the top of its texture is at +z. */
export function CreateGroundVertexData(options: GroundOptions = {}): VertexData {
	const { width = 1, height = 1 } = options;
	const cells = countOf(options.subdivisions, 1);
	return buildGrid(cells, cells, (u, v, writer) => writer.add((u - 0.5) * width, 0, (v - 0.5) * height, 0, 1, 0, u, v));
}

export function CreateGroundFromHeightMapVertexData(options: HeightMapOptions): VertexData {
	const { minHeight = 0, maxHeight = 1, alphaFilter = 0, buffer, bufferWidth, bufferHeight } = options;
	const { r, g, b } = options.colorFilter ?? { r: 1, g: 1, b: 1 };
	// Divided by the sum of the weights, so that white always is `maxHeight`.
	const scale = (maxHeight - minHeight) / (255 * (r + g + b) || 1);
	const data = CreateGroundVertexData(options);
	const [positions, uvs] = [data.positions!, data.uvs!]; // a ground has them
	for (let vertex = 0; vertex * 3 < positions.length; vertex++) {
		const column = Math.round(uvs[vertex * 2]! * (bufferWidth - 1));
		const row = Math.round((1 - uvs[vertex * 2 + 1]!) * (bufferHeight - 1));
		const at = (row * bufferWidth + column) * 4;
		const isSolid = buffer[at + 3]! >= alphaFilter;
		positions[vertex * 3 + 1] = minHeight + (isSolid ? (buffer[at]! * r + buffer[at + 1]! * g + buffer[at + 2]! * b) * scale : 0);
	}
	VertexData.ComputeNormals(positions, data.indices!, data.normals!);
	return data;
}
