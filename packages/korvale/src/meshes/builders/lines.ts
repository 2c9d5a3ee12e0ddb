/*
 * Puts the points of all lines into one vertex list and joins neighbours by index pairs.
 */
import type { Color4 } from "../../maths/color.ts";
import type { Vector3 } from "../../maths/vector3.ts";
import { VertexData } from "../vertexData.ts";

/** Lines through points, with a colour for each point where given. */
export function CreateLinesVertexData(lines: Vector3[][], colors?: Color4[][]): VertexData {
	const data = new VertexData();
	data.positions = Float32Array.from(lines.flatMap((line) => line.flatMap(({ x, y, z }) => [x, y, z])));
	if (colors) {
		data.colors = Float32Array.from(colors.flatMap((line) => line.flatMap(({ r, g, b, a }) => [r, g, b, a])));
	}
	const indices: number[] = [];
	let first = 0;
	for (const line of lines) {
		for (let point = 1; point < line.length; point++) {
			// Lines of three and two points give the pairs 0-1, 1-2 and 3-4; nothing joins 2 to 3.
			// A single point gives no pair.
			indices.push(first + point - 1, first + point);
		}
		first += line.length;
	}
	data.indices = Uint32Array.from(indices);
	return data;
}
