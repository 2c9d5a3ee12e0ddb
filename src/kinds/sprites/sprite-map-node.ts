import {
	type Mesh,
	type PlainRecord,
	RegisterNodeType,
	type ShaderMaterial,
	type SpriteMap,
	type SpriteMapAtlas,
	type SpriteMapOptions,
	type Texture,
	type TileBuffer,
	Tools,
	Vector2,
	Vector3,
} from "korvale";
import {
	drawTiles,
	findTiles,
	fitSpriteMapOptions,
	loadSpriteMap,
	nameTiles,
	readSpriteMapOptions,
	type SpriteMapTileConfiguration,
} from "korvale-editor-tools";
import { reportMissingImage, tellAssetFailure } from "../../tools/failed-assets.ts";
import { addCaster } from "../../tools/light/casters.ts";
import { setNodeSerializable, setNodeVisibleInGraph } from "../../tools/node/metadata.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { inheritOwner } from "../../tools/scene/contents.ts";
import { AssetNode } from "../asset-node.ts";
import { joinWith } from "../late-parts.ts";

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		SpriteMapNode: SpriteMapNode;
	}
}

const state = Symbol("state");

const newOptions = (): SpriteMapOptions => ({
	layerCount: 1,
	stageSize: new Vector2(10, 1),
	outputSize: new Vector2(100, 10),
	colorMultiply: new Vector3(1, 1, 0),
});

export const createTile = (name: string): SpriteMapTileConfiguration => ({
	id: Tools.RandomId(),
	name,
	layer: 0,
	position: { x: 0, y: 0 },
	repeatCount: { x: 0, y: 0 },
	repeatOffset: { x: 0, y: 0 },
	tile: 1,
});

/** A plane of tiles in the tree: an atlas of the project, and where its frames lie. */
export class SpriteMapNode extends AssetNode {
	atlasJsonRelativePath: string | null = null;
	/** Later ones lie over earlier ones. */
	tiles: SpriteMapTileConfiguration[] = [];

	/** Kept out of the enumerable fields, like all references. `stored` waits for the atlas. */
	private readonly [state]: { map: SpriteMap | null; stored: PlainRecord; loading: Promise<void> } = {
		map: null,
		stored: {},
		loading: Promise.resolve(),
	};

	override getClassName(): string {
		return "SpriteMapNode";
	}

	/** Null until there is an atlas. */
	get spriteMap(): SpriteMap | null {
		return this[state].map;
	}

	/** The previous map is disposed. */
	set spriteMap(map: SpriteMap | null) {
		this._startLoad(); // one that is still under way isn't wanted any more
		this[state].map?.dispose();
		this[state].map = map;
		if (map) {
			map.outputPlane.parent = this;
			setNodeSerializable(map.outputPlane, false);
			setNodeVisibleInGraph(map.outputPlane, false);
		}
	}

	/** Once the atlas that was saved with the node is there, or can't be had. */
	whenLoaded(): Promise<void> {
		return this[state].loading;
	}

	get spritesheet(): Texture | null {
		return this.spriteMap?.spriteSheet ?? null;
	}

	get atlasJson(): SpriteMapAtlas | null {
		return this.spriteMap?.atlasJSON ?? null;
	}

	get outputPlane(): Mesh | null {
		return this.spriteMap?.outputPlane ?? null;
	}

	get material(): ShaderMaterial | null {
		return this.spriteMap?.material ?? null;
	}

	get tileMaps(): TileBuffer[] | null {
		return this.spriteMap?.tileMaps ?? null;
	}

	/**
	 * Takes an atlas of the project. When it can't be read, the node keeps what it has. Of several in quick succession the last
	 * one counts.
	 */
	async buildFromAbsolutePath(
		path: string,
		atlas?: PlainRecord,
		sheet?: Texture,
		options?: Partial<SpriteMapOptions>,
		rootUrl = getProjectAssetsRootUrl() ?? "",
	): Promise<void> {
		const isWanted = this._startLoad();
		const map = await loadSpriteMap(this.name, path, rootUrl, { ...newOptions(), ...options }, this.getScene(), { atlas, sheet });
		if (!isWanted()) {
			map.dispose();
			return;
		}
		const texture = map.spriteSheet;
		reportMissingImage(texture, this);
		texture.name = texture.url = texture.name.replace(rootUrl, () => "");
		this.spriteMap = map;
		this.atlasJsonRelativePath = path.replace(rootUrl, () => "");
		findTiles(this.tiles, map.atlasJSON);
		this.buildTiles();
		joinWith(this, {
			leave: () => this.getScene().removeMesh(map.outputPlane),
			join: () => this.spriteMap === map && this._showPlane(map.outputPlane),
		});
	}

	/** After it was packed anew: tiles go on showing the frames that they name. */
	async reloadAtlas(rootUrl = getProjectAssetsRootUrl() ?? ""): Promise<void> {
		const { spriteMap: map, atlasJsonRelativePath: path, tiles } = this;
		if (map && path) {
			for (const [index, named] of nameTiles(tiles, map.atlasJSON).entries()) {
				Object.assign(tiles[index]!, named);
			}
			await this.buildFromAbsolutePath(rootUrl + path, undefined, undefined, map.options, rootUrl);
		}
	}

	/** It belongs to the scene of its node, and casts shadows there. */
	private _showPlane(plane: Mesh): void {
		this.getScene().addMesh(plane);
		inheritOwner(plane, this);
		addCaster(plane);
	}

	/** Shows the map after other values: what it is laid out by, what it shows and what is saved are the same. */
	updateFromOptions(options: SpriteMapOptions): void {
		const { spriteMap: map } = this;
		if (!map) {
			return;
		}
		const { layerCount, stageSize, outputSize, colorMultiply } = fitSpriteMapOptions(options);
		map.options.layerCount = layerCount;
		// Keep the same vector objects: fields of the inspector refer to them.
		map.options.stageSize.copyFrom(stageSize);
		map.options.outputSize.copyFrom(outputSize);
		map.options.colorMultiply.copyFrom(colorMultiply);
		for (const buffer of map.tileMaps) {
			buffer.dispose();
		}
		map.tileMaps = Array.from({ length: layerCount }, (_, layer) => map.createTileBuffer(null, layer));
		this.buildTiles();
		map.material
			.setVector2("stageSize", map.options.stageSize)
			.setVector2("outputSize", map.options.outputSize)
			.setVector3("colorMul", map.options.colorMultiply)
			.setTextureArray("tileMaps", map.tileMaps);
		map.outputPlane.scaling.x = outputSize.x;
		map.outputPlane.scaling.y = outputSize.y;
	}

	/** Draws the layer of a tile anew. */
	updateTile(tile: SpriteMapTileConfiguration): void {
		this.updateTileByIndex(this.tiles.indexOf(tile));
	}

	updateTileByIndex(index: number): void {
		const { spriteMap: map, tiles } = this;
		const layer = tiles[index]?.layer;
		if (!map || layer === undefined || !map.tileMaps[layer]) {
			return;
		}
		map.tileMaps[layer].dispose();
		map.tileMaps[layer] = map.createTileBuffer(null, layer);
		this.buildTiles(layer);
	}

	/** Draws the tiles of all layers, or of one. */
	buildTiles(layer?: number): void {
		if (this.spriteMap) {
			drawTiles(this.spriteMap, this.tiles, layer);
		}
	}

	createTileBuffer(data: Uint8Array | null, layer = 0): TileBuffer | null {
		return this.spriteMap?.createTileBuffer(data, layer) ?? null;
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this.spriteMap = null;
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.atlasJsonRelativePath = this.atlasJsonRelativePath;
		record.tiles = structuredClone(nameTiles(this.tiles, this.atlasJson));
		const { map, stored } = this[state];
		record.options = map
			? {
					layerCount: map.options.layerCount,
					stageSize: map.options.stageSize.asArray(),
					outputSize: map.options.outputSize.asArray(),
					colorMultiply: map.options.colorMultiply.asArray(),
				}
			: stored;
		record.isSpriteMap = true;
		return record;
	}

	/** The map arrives later. Without its atlas the node shows nothing, and is saved as it was. */
	override _readRecord(record: PlainRecord): void {
		this.tiles = structuredClone(record.tiles ?? []);
		this.atlasJsonRelativePath = record.atlasJsonRelativePath ?? null;
		this[state].stored = record.options ?? {};
		const path = this.atlasJsonRelativePath;
		if (path) {
			const absolutePath = (getProjectAssetsRootUrl() ?? "") + path;
			this[state].loading = this.buildFromAbsolutePath(absolutePath, undefined, undefined, readSpriteMapOptions(record.options)).catch(
				(error) => tellAssetFailure(`The atlas of "${this.name}"`, error),
			);
		}
	}
}

RegisterNodeType("SpriteMapNode", (name, scene) => new SpriteMapNode(name, scene));
