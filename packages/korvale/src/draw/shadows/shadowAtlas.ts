import { DepthTexture, FloatType, RedFormat, RenderTarget, UnsignedByteType } from "three/webgpu";

export interface Tile {
	x: number;
	y: number;
	size: number;
}

/** Position of the n-th of equal squares that fill a larger one in Morton order. */
function mortonPosition(index: number): number {
	let result = 0;
	for (let bit = 0; bit < 16; bit++) {
		result |= ((index >> (bit * 2)) & 1) << bit;
	}
	return result;
}

function lowerPowerOfTwo(value: number): number {
	return 2 ** Math.floor(Math.log2(Math.max(1, value)));
}

export interface WantedTile {
	size: number;
	/** Tiles of one unit shrink together, such as the six faces of a point light. */
	unit: unknown;
}

/**
 * Packs square tiles into one atlas, whose side is at most `maxSide`. When they don't fit, the largest become smaller, and of
 * those the last ones first: one more light takes from the sun's farthest cascades, not from all of them.
 */
export function packTiles(tilesWanted: readonly WantedTile[], maxSide: number): { side: number; tiles: Tile[] } {
	const wanted = tilesWanted.map(({ size }) => Math.min(maxSide, lowerPowerOfTwo(size)));
	const area = () => wanted.reduce((sum, size) => sum + size * size, 0);
	while (area() > maxSide * maxSide) {
		const { unit } = tilesWanted[wanted.lastIndexOf(Math.max(...wanted))]!;
		for (const [index, tile] of tilesWanted.entries()) {
			wanted[index]! /= tile.unit === unit ? 2 : 1;
		}
	}
	const side = 2 ** Math.ceil(Math.log2(Math.max(1, Math.sqrt(area()))));
	const tiles: Tile[] = [];
	let used = 0;
	// The largest first: powers of two then leave no gaps.
	for (const index of wanted.map((_, index) => index).sort((a, b) => wanted[b]! - wanted[a]!)) {
		const size = wanted[index]!;
		const slot = used / (size * size);
		tiles[index] = { x: mortonPosition(slot) * size, y: mortonPosition(slot >> 1) * size, size };
		used += size * size;
	}
	return { side, tiles };
}

/** The shadow atlas: the one depth texture that holds all shadow maps of a scene. */
export function makeShadowAtlas(side: number): RenderTarget {
	const target = new RenderTarget(side, side, { format: RedFormat, type: UnsignedByteType, generateMipmaps: false });
	target.depthTexture = new DepthTexture(side, side, FloatType);
	target.scissorTest = true;
	return target;
}
