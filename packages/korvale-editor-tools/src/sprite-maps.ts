import {
	BaseTexture,
	LoadFile,
	type PlainRecord,
	type Scene,
	SpriteMap,
	type SpriteMapAtlas,
	type SpriteMapOptions,
	Texture,
	Vector2,
	Vector3,
} from "korvale";
import { getAtlasImage, loadAtlas } from "./atlas.ts";
import { findFrames, nameFrames } from "./frame-names.ts";

/** Copies of one frame of the atlas on a sprite map. Positions are counted from the top left corner of the stage. */
export interface SpriteMapTileConfiguration {
	id: string;
	name: string;
	layer: number;
	position: { x: number; y: number };
	/** How many further copies there are to the right and downwards. */
	repeatCount: { x: number; y: number };
	/** Number of empty cells between two copies. */
	repeatOffset: { x: number; y: number };
	/** Index of the frame in the atlas. */
	tile: number;
}

/** A longer side would exceed the memory of some GPUs. */
export const maxStageSize = 2048;

const toWhole = (size: number, max = Number.MAX_SAFE_INTEGER) => Math.min(max, Math.max(1, Math.round(size) || 1));

/** While the user drags, there may be fractions, or numbers below the minimum. */
export function fitSpriteMapOptions({ layerCount, stageSize, outputSize, colorMultiply }: SpriteMapOptions): SpriteMapOptions {
	return {
		layerCount: toWhole(layerCount, 8),
		stageSize: new Vector2(toWhole(stageSize.x, maxStageSize), toWhole(stageSize.y, maxStageSize)),
		outputSize: new Vector2(toWhole(outputSize.x), toWhole(outputSize.y)),
		colorMultiply: colorMultiply.clone(),
		flipU: true,
	};
}

/** Keys that a record lacks didn't exist when it was written. */
export function readSpriteMapOptions(record: PlainRecord | undefined): SpriteMapOptions {
	const { layerCount = 1, stageSize = [10, 1], outputSize = [100, 100], colorMultiply = [1, 1, 1] } = record ?? {};
	return {
		layerCount,
		stageSize: Vector2.FromArray(stageSize),
		outputSize: Vector2.FromArray(outputSize),
		colorMultiply: Vector3.FromArray(colorMultiply),
	};
}

/** The cells of a row or column that contain copies, as far as the map reaches. */
function listCells(position: number, count: number, offset: number, length: number): number[] {
	const step = Math.max(1, offset + 1);
	const first = Math.max(0, Math.ceil(-position / step));
	const cells: number[] = [];
	for (let copy = first; copy <= count && position + copy * step < length; copy++) {
		cells.push(position + copy * step);
	}
	return cells;
}

const namesOf = ({ frames }: SpriteMapAtlas) => frames.map(({ filename }) => filename);

/** For a file. */
export const nameTiles = (tiles: readonly SpriteMapTileConfiguration[], atlas: SpriteMapAtlas | null): PlainRecord[] =>
	tiles.map((tile) => nameFrames(tile, ["tile"], atlas ? namesOf(atlas) : []));

/** Tiles from a file show the frames that they name. */
export const findTiles = (tiles: readonly SpriteMapTileConfiguration[], atlas: SpriteMapAtlas): void => findFrames(tiles, namesOf(atlas));

/** Draws tiles on all layers of a map, or on one of them. Later tiles cover earlier ones. */
export function drawTiles(map: SpriteMap, tiles: readonly SpriteMapTileConfiguration[], onlyLayer?: number): void {
	const { stageSize } = map.options;
	for (const { tile, layer, position, repeatCount, repeatOffset } of tiles) {
		if (!map.atlasJSON.frames[tile] || (onlyLayer ?? layer) !== layer) {
			continue;
		}
		const columns = listCells(position.x, repeatCount.x, repeatOffset.x, stageSize.x);
		for (const row of listCells(position.y, repeatCount.y, repeatOffset.y, stageSize.y)) {
			for (const column of columns) {
				map.changeTile(layer, column, stageSize.y - 1 - row, tile);
			}
		}
	}
}

/** Creates a map from an atlas of the project, below `rootUrl`, and the atlas's image. Rejects if one of them is missing. */
export async function loadSpriteMap(
	name: string,
	path: string,
	rootUrl: string,
	options: SpriteMapOptions,
	scene: Scene,
	known: { atlas?: PlainRecord; sheet?: Texture } = {},
): Promise<SpriteMap> {
	const atlas = await loadAtlas(path, known.atlas);
	const image = getAtlasImage(path, atlas, rootUrl);
	if (!known.sheet) {
		await LoadFile(image).catch((cause) => {
			throw new Error(`Cannot find the associated image for the atlas JSON file: ${image}`, { cause });
		});
	}
	const sheet = known.sheet ?? new Texture(image, scene, { invertY: false, samplingMode: BaseTexture.NEAREST_SAMPLINGMODE });
	return new SpriteMap(name, atlas, sheet, fitSpriteMapOptions(options), scene);
}
