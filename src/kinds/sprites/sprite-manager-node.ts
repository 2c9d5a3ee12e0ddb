import { LoadFile, type PlainRecord, RegisterNodeType, type SpriteAtlas, SpriteManager, type Texture } from "korvale";
import { getAtlasImage, loadSpriteAtlas, readSpriteManager, replaceAtlas, serializeSpriteManager } from "korvale-editor-tools";
import { reportMissingImage, tellAssetFailure } from "../../tools/failed-assets.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-root.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { UniqueNumber } from "../../tools/tools.ts";
import { AssetNode } from "../asset-node.ts";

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

const state = Symbol("state");

/** A node in the tree for sprites that share a sheet. They are drawn while the node is enabled and in the scene. */
export class SpriteManagerNode extends AssetNode {
	atlasJsonRelativePath: string | null = null;

	/** Kept out of the enumerable fields, like all references. */
	private readonly [state]: { manager: SpriteManager | null } = { manager: null };

	override getClassName(): string {
		return "SpriteManagerNode";
	}

	/** Null until there is a sheet. */
	get spriteManager(): SpriteManager | null {
		return this[state].manager;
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
		const { manager } = this[state];
		return manager && { manager, atlasPath: this.atlasJsonRelativePath };
	}

	/** The previous sheet isn't disposed: an undo may bring it back. */
	set sheet(sheet: SpriteSheet | null) {
		const { manager } = this[state];
		this._startLoad(); // one that is still under way isn't wanted any more
		if (manager) {
			this.getScene().removeSpriteManager(manager);
		}
		this[state].manager = sheet?.manager ?? null;
		this.atlasJsonRelativePath = sheet?.atlasPath ?? null;
	}

	/** The scene draws the managers in its list. They have the names of their nodes. */
	protected override _follow(): void {
		const { manager } = this[state];
		if (!manager) {
			return;
		}
		manager.name = this.name;
		const scene = this.getScene();
		const isShown = this._isInScene && this.isEnabled();
		if (isShown !== listShown(scene, "spriteManagers").includes(manager)) {
			isShown ? scene.addSpriteManager(manager) : scene.removeSpriteManager(manager);
		}
	}

	/** Without sprites, from an image of the project. It gets the settings and sprites of `stored`, a sprite manager's record. */
	createSheet(path: string, stored?: PlainRecord | null, rootUrl = getProjectAssetsRootUrl() ?? ""): SpriteSheet {
		const record = { name: this.name, spriteManager: { ...stored, textureUrl: path } };
		const manager = readSpriteManager(record, this.getScene(), "")!; // there is a record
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
		const isWanted = this._startLoad();
		const atlas = await loadSpriteAtlas(path);
		const image = getAtlasImage(path, atlas, rootUrl);
		await LoadFile(image).catch((cause) => {
			throw new Error(`Cannot find the associated image for the atlas JSON file: ${image}`, { cause });
		});
		if (!isWanted()) {
			return null;
		}
		const { manager } = this.createSheet(image, stored, rootUrl);
		replaceAtlas(manager, atlas);
		return { manager, atlasPath: path.replace(rootUrl, () => "") };
	}

	/** After it was packed anew. */
	async reloadAtlas(rootUrl = getProjectAssetsRootUrl() ?? ""): Promise<void> {
		const { manager } = this[state];
		if (manager && this.atlasJsonRelativePath) {
			replaceAtlas(manager, await loadSpriteAtlas(rootUrl + this.atlasJsonRelativePath));
		}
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
		const { manager } = this[state];
		this.sheet = sheet;
		manager?.dispose();
	}

	override dispose(doNotRecurse = false, disposeMaterialAndTextures = false): void {
		this.disposeSpriteManager();
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}

	override clone(name: string, parent = this.parent, doNotCloneChildren = false): this {
		const clone = super.clone(name, parent, doNotCloneChildren);
		for (const sprite of clone.spriteManager?.sprites ?? []) {
			sprite.uniqueId = UniqueNumber.Get();
		}
		return clone;
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		record.atlasJsonRelativePath = this.atlasJsonRelativePath;
		// The node may have got another name since the last frame.
		record.spriteManager = this.spriteManager && { ...serializeSpriteManager(this.spriteManager), name: this.name };
		record.isSpriteManager = true;
		return record;
	}

	override _readRecord(record: PlainRecord): void {
		const tellFailure = (error: Error) => tellAssetFailure(`The atlas of "${this.name}"`, error);
		const manager = readSpriteManager(record, this.getScene(), getProjectAssetsRootUrl() ?? "", tellFailure);
		reportMissingImage(manager?.texture ?? null, this);
		this.sheet = manager && { manager, atlasPath: record.atlasJsonRelativePath ?? null };
	}
}

RegisterNodeType("SpriteManagerNode", (name, scene) => new SpriteManagerNode(name, scene));
