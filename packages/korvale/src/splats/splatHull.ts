import { VertexData } from "../meshes/vertexData.ts";
import { bytesPerSplat, readSplats, type SplatReader } from "./splatData.ts";

/** Blocks along the longest side. */
const resolution = 48;
/** So many blocks on each side a splat may take up. */
const widest = 6;
/** Of the grid, with room for splats that reach over its edge. */
const side = resolution + 3 + 2 * widest;
/** Opacity from 0 to 255. Fainter splats are mist, on which users don't want to click. */
const minOpacity = 100;

/** Faces of a block: their normals, and their corners. */
const faces = [
	[-1, 0, 0, [0, 0, 0, 0, 0, 1, 0, 1, 1, 0, 1, 0]],
	[1, 0, 0, [1, 0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1]],
	[0, -1, 0, [0, 0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 1]],
	[0, 1, 0, [0, 1, 0, 0, 1, 1, 1, 1, 1, 1, 1, 0]],
	[0, 0, -1, [0, 0, 0, 0, 1, 0, 1, 1, 0, 1, 0, 0]],
	[0, 0, 1, [0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1, 1]],
] as const;

interface Grid {
	/** Its minimum. */
	low: [number, number, number];
	blockSize: number;
	/** For each block, how far the splats in it reach, counted from 1. */
	reaches: Uint8Array;
}

const keyOf = (x: number, y: number, z: number): number => (x * side + y) * side + z;

/** Rough blocks around the splats. They are never drawn, but hit by the pointer, and measured. */
export function buildSplatHull(data: Uint8Array): VertexData {
	const splats = readSplats(data);
	const grid = sortIntoGrid(splats, minOpacity) ?? sortIntoGrid(splats, 0);
	return grid ? buildBlocks(grid) : new VertexData();
}

/** Of all splats on each axis. Single ones far outside would make blocks as large as rooms. */
const leftOut = 0.01;
const sampleSize = 20_000;

/** Where the splats begin and end that are meant, but for the outermost ones. */
function findMiddle({ count, floats }: SplatReader, isMeant: (index: number) => boolean): [low: Grid["low"], high: Grid["low"]] {
	const sample: number[] = [];
	const step = Math.max(1, Math.floor(count / sampleSize));
	for (let index = 0; index < count; index += step) {
		if (isMeant(index)) {
			sample.push(index);
		}
	}
	const axes = [0, 1, 2].map((axis) => Float32Array.from(sample, (index) => floats[index * 8 + axis]!).sort());
	const outside = Math.floor(sample.length * leftOut);
	const [low, high] = [outside, sample.length - 1 - outside].map((at) => axes.map((values) => values[at] ?? Number.NaN));
	return [low, high] as [Grid["low"], Grid["low"]]; // an axis each
}

/** There are millions of splats, so nothing is allocated for a single one. Null when none is that opaque. */
function sortIntoGrid({ count, floats, bytes }: SplatReader, opacity: number): Grid | null {
	const isMeant = (index: number) => bytes[index * bytesPerSplat + 27]! >= opacity;
	const [low, high] = findMiddle({ count, floats, bytes }, isMeant);
	const isInside = (index: number, axis: 0 | 1 | 2) => {
		const value = floats[index * 8 + axis]!;
		return value >= low[axis] && value <= high[axis];
	};
	const maxExtent = Math.max(high[0] - low[0], high[1] - low[1], high[2] - low[2]);
	if (!Number.isFinite(maxExtent)) {
		return null;
	}
	const blockSize = maxExtent / resolution || 0.01;
	const reaches = new Uint8Array(side ** 3);
	const blockOf = (index: number, axis: 0 | 1 | 2) => Math.floor((floats[index * 8 + axis]! - low[axis]) / blockSize) + 1 + widest;
	for (let index = 0; index < count; index++) {
		if (isMeant(index) && isInside(index, 0) && isInside(index, 1) && isInside(index, 2)) {
			const size = Math.max(floats[index * 8 + 3]!, floats[index * 8 + 4]!, floats[index * 8 + 5]!);
			const key = keyOf(blockOf(index, 0), blockOf(index, 1), blockOf(index, 2));
			reaches[key] = Math.max(reaches[key]!, 1 + Math.min(widest, Math.round(size / blockSize)));
		}
	}
	return { low, blockSize, reaches };
}

/** All blocks that splats reach into. */
function fillBlocks(reaches: Uint8Array): Uint8Array {
	const filled = new Uint8Array(reaches.length);
	for (let key = 0; key < reaches.length; key++) {
		const reach = reaches[key]! - 1;
		for (let x = -reach; x <= reach; x++) {
			for (let y = -reach; y <= reach; y++) {
				const start = key + keyOf(x, y, -reach);
				filled.fill(1, start, start + 2 * reach + 1);
			}
		}
	}
	return filled;
}

function buildBlocks({ low, blockSize, reaches }: Grid): VertexData {
	const filled = fillBlocks(reaches);
	const positions: number[] = [];
	const indices: number[] = [];
	for (let key = 0; key < filled.length; key++) {
		if (filled[key] === 0) {
			continue;
		}
		const cell = [Math.floor(key / side / side), Math.floor(key / side) % side, key % side] as const;
		for (const [dx, dy, dz, corners] of faces) {
			if (filled[key + keyOf(dx, dy, dz)] === 1) {
				continue;
			}
			const first = positions.length / 3;
			for (const [at, corner] of corners.entries()) {
				positions.push(low[at % 3]! + (cell[at % 3]! - 1 - widest + corner) * blockSize);
			}
			indices.push(first, first + 2, first + 1, first, first + 3, first + 2);
		}
	}
	return Object.assign(new VertexData(), { positions: new Float32Array(positions), indices: new Uint32Array(indices) });
}
