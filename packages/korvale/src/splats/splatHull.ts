import { VertexData } from "../meshes/vertexData.ts";
import { readSplats } from "./splatData.ts";

/** Blocks along the longest side. */
const resolution = 48;
/** So many blocks on each side a splat may take up. */
const widest = 6;
/** Fainter splats are mist, which nobody wants to click on: of 255. */
const leastOpacity = 100;

/** Faces of a block: which way they look, and their corners. */
const faces = [
	[-1, 0, 0, [0, 0, 0, 0, 0, 1, 0, 1, 1, 0, 1, 0]],
	[1, 0, 0, [1, 0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1]],
	[0, -1, 0, [0, 0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 1]],
	[0, 1, 0, [0, 1, 0, 0, 1, 1, 1, 1, 1, 1, 1, 0]],
	[0, 0, -1, [0, 0, 0, 0, 1, 0, 1, 1, 0, 1, 0, 0]],
	[0, 0, 1, [0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1, 1]],
] as const;

/** Rough blocks around the splats. They are never drawn, but hit by the pointer, and measured. */
export function buildSplatHull(data: Uint8Array): VertexData {
	const { count, floats, bytes } = readSplats(data);
	const solid = Array.from({ length: count }, (_, index) => index).filter((index) => bytes[index * 32 + 27]! >= leastOpacity);
	const used = solid.length > 0 ? solid : Array.from({ length: count }, (_, index) => index);
	const [low, high] = [
		[Infinity, Infinity, Infinity],
		[-Infinity, -Infinity, -Infinity],
	];
	for (const index of used) {
		for (let axis = 0; axis < 3; axis++) {
			const value = floats[index * 8 + axis]!;
			low[axis] = Math.min(low[axis]!, value);
			high[axis] = Math.max(high[axis]!, value);
		}
	}
	const result = new VertexData();
	const longest = Math.max(...high.map((value, axis) => value - low[axis]!));
	if (used.length === 0 || !Number.isFinite(longest)) {
		return result;
	}
	const size = longest / resolution || 0.01;
	const side = resolution + 3 + 2 * widest;
	const blocks = new Set<number>();
	const keyOf = (x: number, y: number, z: number) => (x * side + y) * side + z;
	for (const index of used) {
		const [x, y, z] = [0, 1, 2].map((axis) => Math.floor((floats[index * 8 + axis]! - low[axis]!) / size) + 1 + widest) as [
			number,
			number,
			number,
		];
		const reach = Math.min(widest, Math.round(Math.max(floats[index * 8 + 3]!, floats[index * 8 + 4]!, floats[index * 8 + 5]!) / size));
		for (let dx = -reach; dx <= reach; dx++) {
			for (let dy = -reach; dy <= reach; dy++) {
				for (let dz = -reach; dz <= reach; dz++) {
					blocks.add(keyOf(x + dx, y + dy, z + dz));
				}
			}
		}
	}
	const positions: number[] = [];
	const indices: number[] = [];
	for (const key of blocks) {
		const place = [Math.floor(key / side / side), Math.floor(key / side) % side, key % side] as const;
		for (const [dx, dy, dz, corners] of faces) {
			if (blocks.has(keyOf(place[0] + dx, place[1] + dy, place[2] + dz))) {
				continue;
			}
			const first = positions.length / 3;
			for (const [at, corner] of corners.entries()) {
				positions.push(low[at % 3]! + (place[at % 3]! - 1 - widest + corner) * size);
			}
			indices.push(first, first + 2, first + 1, first, first + 3, first + 2);
		}
	}
	result.positions = new Float32Array(positions);
	result.indices = new Uint32Array(indices);
	return result;
}
