import { DataTexture, FloatType, RGBAFormat } from "three/webgpu";
import { textureInput } from "../threeInternals/textureInput.ts";
import type { Value } from "../tsl.ts";
import { tsl } from "../tsl.ts";

/** Values of a shadow map, each of these a row of four numbers. */
const mapRows = [
	/** Project a position in the world onto the map, in homogeneous coordinates from 0 to 1. */
	"mapX",
	"mapY",
	"mapW",
	/** Distance from the light along its view. */
	"depth",
	/** Where the map lies in the atlas, in texels: left, top, size; size of one texel in the world. */
	"tile",
	/** Near and far plane, 1 for perspective maps. */
	"range",
	/** Distance from the camera at which the next cascade takes over, share in which both blend. */
	"cascade",
	/** Kind of filter, darkness, bias, bias along the normal. */
	"filter",
	/** Blur, darkness of the penumbra. */
	"softness",
] as const;

export type MapRow = (typeof mapRows)[number];

const numbersPerMap = mapRows.length * 4;
export const maxMaps = 96;

const placeholder = new DataTexture(new Float32Array(numbersPerMap), mapRows.length, 1, RGBAFormat, FloatType);
placeholder.needsUpdate = true;
const node = textureInput(placeholder);

export function readMap(index: Value, row: MapRow): Value {
	return node.load(tsl.ivec2(mapRows.indexOf(row), index));
}

/** All shadow maps of a scene in a data texture. */
export class ShadowTable {
	readonly numbers = new Float32Array(maxMaps * numbersPerMap);
	private readonly texture = new DataTexture(this.numbers, mapRows.length, maxMaps, RGBAFormat, FloatType);

	write(map: number, row: MapRow, x: number, y: number, z: number, w: number): void {
		const at = map * numbersPerMap + mapRows.indexOf(row) * 4;
		this.numbers[at] = x;
		this.numbers[at + 1] = y;
		this.numbers[at + 2] = z;
		this.numbers[at + 3] = w;
	}

	upload(): void {
		this.texture.needsUpdate = true;
	}

	bind(): void {
		node.value = this.texture;
	}

	dispose(): void {
		this.texture.dispose();
	}
}
