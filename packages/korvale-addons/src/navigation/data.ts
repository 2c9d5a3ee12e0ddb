// Recast reads any bytes: from an empty file it makes an object that crashes at the first question, and from
// half a file half a mesh. So their marks and lengths are checked before it gets them.

import type { NavigationSizes } from "./parameters.ts";

interface Format {
	mark: number;
	tileMark: number;
	/** Before the first tile. */
	headLength: number;
}

const navMeshFormat: Format = { mark: 0x4d534554, tileMark: 0x444e4156, headLength: 40 };
const tileCacheFormat: Format = { mark: 0x54534554, tileMark: 0x44544c52, headLength: 92 };
const version = 1;

/** Whether these are the bytes of a whole file with at least one tile. */
function isWhole(data: Uint8Array, { mark, tileMark, headLength }: Format): boolean {
	if (data.length <= headLength) {
		return false;
	}
	const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
	const read = (offset: number) => view.getInt32(offset, true);
	if (read(0) !== mark || read(4) !== version) {
		return false;
	}
	let offset = headLength;
	for (let tile = read(8); tile > 0; tile--) {
		const isTile = offset + 12 <= data.length && read(offset + 8) === tileMark;
		const length = isTile ? read(offset + 4) : 0;
		if (length <= 0) {
			return false;
		}
		offset += 8 + length;
	}
	return offset === data.length;
}

export const isNavMeshData = (data: Uint8Array): boolean => isWhole(data, navMeshFormat);
export const isTileCacheData = (data: Uint8Array): boolean => isWhole(data, tileCacheFormat);

/** Of the bytes of a tile cache. */
export function readNavigationSizes(data: Uint8Array): NavigationSizes {
	const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
	const read = (offset: number) => view.getFloat32(offset, true);
	return { tileLength: read(24), agentHeight: read(68), agentRadius: read(72) };
}
