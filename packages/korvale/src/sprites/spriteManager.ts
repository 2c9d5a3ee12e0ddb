import { Constants } from "../misc/constants.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Node, Scene } from "../scene/index.ts";
import { BaseTexture } from "../textures/baseTexture.ts";
import { Texture } from "../textures/texture.ts";
import { resolveUrl } from "../textures/textureParsing.ts";
import { Sprite } from "./sprite.ts";

/** Where a cell lies on the sheet, in pixels from its top left corner. */
export interface SheetCell {
	x: number;
	y: number;
	w: number;
	h: number;
}

interface AtlasFrame {
	/** If it lies on its side, `w` and `h` are those before. */
	frame: SheetCell;
	/** Turned clockwise, to take less room. */
	rotated?: boolean;
	/** The picture before its empty edges were cut off, and which part of it was kept. */
	sourceSize?: { w: number; h: number };
	spriteSourceSize?: SheetCell;
}

/** The frames of a packed sheet, by name. */
export interface SpriteAtlas {
	frames: Record<string, AtlasFrame>;
	meta?: { image?: string };
}

const links = Symbol("links");

const plainFields = [
	"capacity",
	"cellWidth",
	"cellHeight",
	"fogEnabled",
	"blendMode",
	"disableDepthWrite",
	"pixelPerfect",
	"useLogarithmicDepth",
] as const;

/** Sprites that share one sprite sheet. They are drawn together, for as long as the scene lists their manager. */
export class SpriteManager {
	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	name: string;
	metadata: PlainRecord | null = null;
	/** Of more sprites than this, the first ones are drawn. */
	capacity: number;
	/** Of sheets without an atlas, in pixels. */
	cellWidth: number;
	cellHeight: number;
	texture: Texture | null = null;
	/** In the order in which they are drawn. */
	readonly sprites: Sprite[] = [];
	/** Shows the pixels of the sheet as they are instead of smoothing them. */
	pixelPerfect = false;
	fogEnabled = true;
	/** One of `Constants.ALPHA_...`. */
	blendMode: number = Constants.ALPHA_COMBINE;
	/** What lies behind is drawn over the sprites when it comes later. */
	disableDepthWrite = false;
	useLogarithmicDepth = false;
	isPickable = true;

	[links]: { scene: Scene; parent: Node | null; atlas: SpriteAtlas | null; names: string[] | null };

	constructor(
		name: string,
		url: string | null,
		capacity: number,
		cell: { width: number; height: number },
		scene: Scene,
		atlas?: SpriteAtlas,
	) {
		this.name = name;
		this.capacity = capacity;
		this.cellWidth = cell.width;
		this.cellHeight = cell.height;
		this[links] = { scene, parent: null, atlas: null, names: null };
		this.atlas = atlas ?? null;
		if (url) {
			this.texture = new Texture(url, scene, { invertY: false });
			this.texture.wrapU = this.texture.wrapV = BaseTexture.CLAMP_ADDRESSMODE;
		}
		scene.addSpriteManager(this);
	}

	getClassName(): string {
		return "SpriteManager";
	}

	getScene(): Scene {
		return this[links].scene;
	}

	/** The sprites stand where it takes them, and grow with it. Without one they stand in the world. */
	get parent(): Node | null {
		return this[links].parent;
	}

	set parent(parent: Node | null) {
		this[links].parent = parent;
	}

	/** How much larger the parent makes the sprites. */
	get scale(): number {
		return this.parent?.getWorldMatrix().meanScale() ?? 1;
	}

	get atlas(): SpriteAtlas | null {
		return this[links].atlas;
	}

	/** With an atlas, sprites show the frame that they name, and nothing where there is none. */
	set atlas(atlas: SpriteAtlas | null) {
		this[links].atlas = atlas;
		this[links].names = atlas && Object.keys(atlas.frames);
	}

	/** Of the atlas, in its order; null on sheets without one. */
	get frameNames(): readonly string[] | null {
		return this[links].names;
	}

	/** Null for cells that the sheet doesn't have. */
	getCell({ cellIndex, cellRef }: Pick<Sprite, "cellIndex" | "cellRef">): SheetCell | null {
		const { atlas } = this[links];
		if (atlas) {
			return Object.hasOwn(atlas.frames, cellRef) ? atlas.frames[cellRef]!.frame : null;
		}
		const { width } = this.texture?.getSize() ?? { width: 0 };
		const columns = Math.max(1, Math.floor(width / this.cellWidth));
		const row = Math.floor(cellIndex / columns);
		return { x: (cellIndex - row * columns) * this.cellWidth, y: row * this.cellHeight, w: this.cellWidth, h: this.cellHeight };
	}

	serialize(): PlainRecord {
		const record: PlainRecord = { id: this.id, uniqueId: this.uniqueId, name: this.name, textureUrl: this.texture?.url ?? null };
		for (const field of plainFields) {
			record[field] = this[field];
		}
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		if (this.parent) {
			record.parentId = this.parent.id;
		}
		record.sprites = this.sprites.map((sprite) => sprite.serialize());
		return record;
	}

	static Parse(record: PlainRecord, scene: Scene, rootUrl = ""): SpriteManager {
		const { name = "", textureUrl, capacity = 1000, cellWidth = 64, cellHeight = 64 } = record;
		const manager = new SpriteManager(name, resolveUrl(textureUrl, rootUrl), capacity, { width: cellWidth, height: cellHeight }, scene);
		if (manager.texture) {
			manager.texture.url = manager.texture.name = textureUrl;
		}
		manager.id = record.id ?? manager.id;
		manager.uniqueId = record.uniqueId ?? manager.uniqueId;
		for (const field of plainFields) {
			manager[field] = (record[field] ?? manager[field]) as never; // of the type that the same key was written with
		}
		manager.parent = record.parentId ? scene.getNodeById(record.parentId) : null;
		manager.metadata = record.metadata ? CopyRecord(record.metadata) : null;
		for (const sprite of record.sprites ?? []) {
			Sprite.Parse(sprite, manager);
		}
		return manager;
	}

	dispose(): void {
		for (const sprite of this.sprites.slice()) {
			sprite.dispose();
		}
		this.texture?.dispose();
		this.texture = null;
		this.getScene().removeSpriteManager(this);
	}
}

RegisterClass("KORVALE.SpriteManager", SpriteManager);
