import {
	LoadFile,
	type PlainRecord,
	RegisterNodeType,
	readTransformRecord,
	type Scene,
	type SpriteAtlas,
	SpriteManager,
	type Texture,
	TransformNode,
} from "korvale";
import { getAtlasImage, loadSpriteAtlas, readSpriteManager } from "korvale-editor-tools";
import { reportMissingImage, tellAssetFailure } from "../../tools/failed-assets.ts";
import { listen } from "../../tools/listen.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { cloneFromRecord } from "../clone-from-record.ts";

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		SpriteManagerNode: SpriteManagerNode;
	}
}

/** What the sprites of a node are cut from, with all of them. */
export interface SpriteSheet {
	manager: SpriteManager;
	/** Path of the atlas in the project; null for images that are cut into cells of one size. */
	atlasPath: string | null;
}

const own = Symbol("own");

/** A node in the tree for sprites that share a sheet. They are drawn while the node is enabled and in the scene. */
export class SpriteManagerNode extends TransformNode {
	atlasJsonRelativePath: string | null = null;

	/** Kept out of the enumerable fields, like all references. `count` tells outdated loads from the latest one. */
	[own]: { manager: SpriteManager | null; count: number; stopFollowing: () => void };

	constructor(name: string, scene: Scene) {
		super(name, scene);
		giveNewIds(this);
		this[own] = { manager: null, count: 0, stopFollowing: listen(scene.onBeforeRenderObservable, () => this._follow()) };
	}

	override getClassName(): string {
		return "SpriteManagerNode";
	}

	/** Null until there is a sheet. */
	get spriteManager(): SpriteManager | null {
		return this[own].manager;
	}

	get spritesheet(): Texture | null {
		return this.spriteManager?.texture ?? null;
	}

	set spritesheet(texture: Texture | null) {
		if (!texture) {
			this.disposeSpriteManager();
			return;
		}
		this.sheet ??= { manager: SpriteManager.Parse({ name: this.name }, this.getScene()), atlasPath: null };
		this.sheet.manager.texture = texture;
	}

	get atlasJson(): SpriteAtlas | null {
		return this.spriteManager?.atlas ?? null;
	}

	get sheet(): SpriteSheet | null {
		const { manager } = this[own];
		return manager && { manager, atlasPath: this.atlasJsonRelativePath };
	}

	/** The previous sheet isn't disposed: an undo may bring it back. */
	set sheet(sheet: SpriteSheet | null) {
		const { manager } = this[own];
		this[own].count++;
		if (manager) {
			this.getScene().removeSpriteManager(manager);
		}
		this[own].manager = sheet?.manager ?? null;
		this.atlasJsonRelativePath = sheet?.atlasPath ?? null;
	}

	/** The scene draws the managers in its list. */
	private _follow(): void {
		const { manager } = this[own];
		if (!manager) {
			return;
		}
		const scene = this.getScene();
		const isShown = this._isInScene && this.isEnabled();
		if (isShown !== listShown(scene, "spriteManagers").includes(manager)) {
			isShown ? scene.addSpriteManager(manager) : scene.removeSpriteManager(manager);
		}
	}

	/** Without sprites, from an image of the project. It gets the settings and sprites of `stored`, a sprite manager's record. */
	createSheet(path: string, stored?: PlainRecord | null, rootUrl = getProjectAssetsRootUrl() ?? ""): SpriteSheet {
		const record = { ...stored, name: this.name, textureUrl: path };
		const manager = readSpriteManager({ spriteManager: record }, this.getScene(), "")!; // there is a record
		this.getScene().removeSpriteManager(manager); // shown once the node has it
		const texture = manager.texture!; // made from the path
		texture.name = texture.url = path.replace(rootUrl, () => "");
		return { manager, atlasPath: null };
	}

	/**
	 * The same from an atlas of the project and the image beside it. Null when the node has got another sheet meanwhile, or is
	 * to get one: of several in quick succession the last one counts.
	 */
	async createPackedSheet(
		path: string,
		stored?: PlainRecord | null,
		rootUrl = getProjectAssetsRootUrl() ?? "",
	): Promise<SpriteSheet | null> {
		const load = ++this[own].count;
		const atlas = await loadSpriteAtlas(path);
		const image = getAtlasImage(path, atlas, rootUrl);
		await LoadFile(image).catch((cause) => {
			throw new Error(`Cannot find the associated image for the atlas JSON file: ${image}`, { cause });
		});
		if (this[own].count !== load || this.isDisposed()) {
			return null;
		}
		const { manager } = this.createSheet(image, stored, rootUrl);
		manager.atlas = atlas;
		return { manager, atlasPath: path.replace(rootUrl, () => "") };
	}

	// Disposes the previous sheet, for scripts and plug-ins: without a history nothing can bring it back.

	buildFromImageAbsolutePath(...source: Parameters<SpriteManagerNode["createSheet"]>): void {
		this._replaceSheet(this.createSheet(...source));
	}

	async buildFromAtlasJsonAbsolutePath(...source: Parameters<SpriteManagerNode["createPackedSheet"]>): Promise<void> {
		const sheet = await this.createPackedSheet(...source);
		if (sheet) {
			this._replaceSheet(sheet);
		}
	}

	disposeSpriteManager(): void {
		this._replaceSheet(null);
	}

	private _replaceSheet(sheet: SpriteSheet | null): void {
		const { manager } = this[own];
		this.sheet = sheet;
		manager?.dispose();
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this.disposeSpriteManager();
		this[own].stopFollowing();
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}

	override clone(name: string, parent = this.parent, doNotCloneChildren = false): SpriteManagerNode {
		const record = this.serialize();
		for (const sprite of record.spriteManager?.sprites ?? []) {
			delete sprite.uniqueId;
		}
		return cloneFromRecord(this, { ...record, name }, SpriteManagerNode.Parse, parent, doNotCloneChildren);
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.atlasJsonRelativePath = this.atlasJsonRelativePath;
		record.spriteManager = this.spriteManager?.serialize() ?? null;
		record.isSpriteManager = true;
		return record;
	}

	override _readRecord(record: PlainRecord, rootUrl = getProjectAssetsRootUrl() ?? ""): void {
		const tellFailure = (error: Error) => tellAssetFailure(`The atlas of "${this.name}"`, error);
		const manager = readSpriteManager(record, this.getScene(), rootUrl, tellFailure);
		reportMissingImage(manager?.texture ?? null, this);
		this.sheet = manager && { manager, atlasPath: record.atlasJsonRelativePath ?? null };
	}

	static override Parse(record: PlainRecord, scene: Scene, rootUrl = ""): SpriteManagerNode {
		const node = new SpriteManagerNode(record.name ?? "", scene);
		readTransformRecord(node, record);
		node._readRecord(record, rootUrl);
		return node;
	}
}

RegisterNodeType("SpriteManagerNode", (name, scene) => new SpriteManagerNode(name, scene));
