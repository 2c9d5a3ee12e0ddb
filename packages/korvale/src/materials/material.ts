import { Animation } from "../animations/animation.ts";
import type { Engine } from "../engine/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { Constants } from "../misc/constants.ts";
import { CopyFields, ParseFields, type SerializedFieldKind, SerializeFields } from "../misc/fieldSerializer.ts";
import { Observable } from "../misc/observable.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { GetClass, RegisterClass } from "../misc/registries.ts";
import { Tools } from "../misc/tools.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/scene.ts";
import { BaseTexture } from "../textures/baseTexture.ts";
import { MaterialPart } from "./materialPart.ts";

/** References to other objects, which are not enumerable. */
const links = Symbol("links");

interface MaterialLinks {
	scene: Scene;
	isDisposed: boolean;
	onDispose: Observable<Material>;
}

interface ParsedMaterialClass {
	_FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): Material | null;
}

/** Base class of all materials. To add one, list its fields in `serializedFields`, and register the class with its full name. */
export class Material {
	static readonly MATERIAL_OPAQUE = 0;
	static readonly MATERIAL_ALPHATEST = 1;
	static readonly MATERIAL_ALPHABLEND = 2;
	static readonly MATERIAL_ALPHATESTANDBLEND = 3;

	static readonly ClockWiseSideOrientation = 0;
	static readonly CounterClockWiseSideOrientation = 1;

	static readonly ImageProcessingDirtyFlag = 64;
	static readonly AllDirtyFlag = 127;

	static serializedFields: Record<string, SerializedFieldKind> = {
		name: "value",
		id: "value",
		uniqueId: "value",
		alpha: "value",
		alphaMode: "value",
		transparencyMode: "value",
		backFaceCulling: "value",
		separateCullingPass: "value",
		zOffset: "value",
		zOffsetUnits: "value",
		fogEnabled: "value",
		useLogarithmicDepth: "value",
		sideOrientation: "value",
		wireframe: "value",
		pointsCloud: "value",
		disableDepthWrite: "value",
	};

	name: string;
	id = Tools.RandomId();
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	reservedDataStore: PlainRecord | null = null;
	doNotSerialize = false;
	animations: Animation[] | null = null;

	alpha = 1;
	alphaMode: number = Constants.ALPHA_COMBINE;
	/** Null: determined by `alpha` and the textures. */
	transparencyMode: number | null = null;
	backFaceCulling = true;
	/** Draws the back faces first, then the front faces, so that the inside of transparent meshes looks right. */
	separateCullingPass = false;
	/** Changes the depth, to avoid flickering of overlapping surfaces; negative values are nearer. */
	zOffset = 0;
	zOffsetUnits = 0;
	fogEnabled = true;
	useLogarithmicDepth = false;
	/** The winding order of front faces; null: that of the mesh. */
	sideOrientation: number | null = null;
	wireframe = false;
	pointsCloud = false;
	disableDepthWrite = false;

	[links]: MaterialLinks;

	constructor(name: string, scene: Scene) {
		this.name = name;
		this[links] = { scene, isDisposed: false, onDispose: new Observable() };
		this._joinScene(scene);
	}

	protected _joinScene(scene: Scene): void {
		scene.addMaterial(this);
	}

	protected _leaveScene(scene: Scene): void {
		scene.removeMaterial(this);
	}

	getClassName(): string {
		return "Material";
	}

	getScene(): Scene {
		return this[links].scene;
	}

	getEngine(): Engine {
		return this[links].scene.getEngine();
	}

	get isDisposed(): boolean {
		return this[links].isDisposed;
	}

	get onDisposeObservable(): Observable<Material> {
		return this[links].onDispose;
	}

	/** All textures in use, including those of the material's parts. */
	getActiveTextures(): BaseTexture[] {
		const found = new Set<BaseTexture>();
		const collect = (owner: object) => {
			for (const value of Object.values(owner)) {
				if (value instanceof BaseTexture) {
					found.add(value);
				} else if (value instanceof MaterialPart) {
					collect(value);
				}
			}
		};
		collect(this);
		return [...found];
	}

	hasTexture(texture: BaseTexture): boolean {
		return this.getActiveTextures().includes(texture);
	}

	/** The meshes of the scene that use this material. */
	getBoundMeshes(): AbstractMesh[] {
		return this.getScene().meshes.filter((mesh) => mesh.material === this);
	}

	/** The texture whose alpha is the opacity of the surface. */
	protected _alphaTexture(): BaseTexture | null {
		return null;
	}

	needAlphaBlending(): boolean {
		if (this.transparencyMode !== null) {
			return this.transparencyMode >= Material.MATERIAL_ALPHABLEND;
		}
		return this.alpha < 1 || this._alphaTexture() !== null;
	}

	/** For scripts that are used to reporting changes. It has no effect, because the renderer detects them itself. */
	markAsDirty(_flag: number): void {}

	/** Prepares everything to draw this mesh, so that its first frame isn't delayed. Rejects when it can't be drawn. */
	async forceCompilationAsync(mesh: AbstractMesh, options: { clipPlane?: boolean; useInstances?: boolean } = {}): Promise<void> {
		await this.getEngine().renderer?.compile?.(this, mesh, options);
	}

	freeze(): void {}

	unfreeze(): void {}

	// ── Copies and files ──

	/** A copy of the material with the same textures. */
	clone(name: string): Material | null {
		const clone = Material.Parse({ customType: `KORVALE.${this.getClassName()}`, name }, this.getScene());
		if (!clone) {
			return null;
		}
		const { id, uniqueId } = clone;
		CopyFields(this, clone);
		const parts = clone as unknown as Record<string, MaterialPart>; // the same class has the same parts
		for (const [name, part] of Object.entries(this)) {
			if (part instanceof MaterialPart) {
				CopyFields(part, parts[name]!);
			}
		}
		const animations = this.animations?.map((animation) => animation.clone()) ?? null;
		Object.assign(clone, { id, uniqueId, name, animations, metadata: CopyRecord(this.metadata) });
		return clone;
	}

	/** The content of a ".material" file. */
	serialize(): PlainRecord {
		const record = SerializeFields(this, { customType: `KORVALE.${this.getClassName()}` });
		for (const [name, value] of Object.entries(this)) {
			if (value instanceof MaterialPart) {
				record[name] = value.serialize();
			}
		}
		if (this.metadata) {
			record.metadata = CopyRecord(this.metadata);
		}
		if (this.animations) {
			record.animations = this.animations.map((animation) => animation.serialize());
		}
		return record;
	}

	/** Applies the values of a record. Missing values stay the same. */
	_readRecord(record: PlainRecord, rootUrl: string): void {
		const scene = this.getScene();
		ParseFields(this, record, scene, rootUrl);
		for (const [name, value] of Object.entries(this)) {
			if (value instanceof MaterialPart && record[name]) {
				value.readRecord(record[name], scene, rootUrl);
			}
		}
		if (record.metadata) {
			this.metadata = CopyRecord(record.metadata);
		}
		if (record.animations) {
			this.animations = record.animations.map(Animation.Parse);
		}
	}

	static _FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): Material | null {
		// Creates an instance of the registered class.
		const material = new this(record.name ?? "", scene);
		material._readRecord(record, rootUrl);
		return material;
	}

	/** Creates a material of the class `customType`; null when it isn't registered. */
	static Parse(record: PlainRecord, scene: Scene, rootUrl = ""): Material | null {
		const type = GetClass(record.customType ?? "KORVALE.StandardMaterial") as ParsedMaterialClass | undefined;
		return typeof type?._FromRecord === "function" ? type._FromRecord(record, scene, rootUrl) : null;
	}

	/**
	 * Textures are only disposed on request, because other materials may use them. Textures of the same file share their image
	 * data, which is freed with the last of them.
	 */
	dispose(_forceDisposeEffect = false, forceDisposeTextures = false): void {
		const own = this[links];
		if (own.isDisposed) {
			return;
		}
		own.isDisposed = true;
		if (forceDisposeTextures) {
			for (const texture of this.getActiveTextures()) {
				texture.dispose();
			}
		}
		own.scene.stopAnimation(this);
		this._leaveScene(own.scene);
		own.onDispose.notify(this);
		own.onDispose.clear();
	}
}

RegisterClass("KORVALE.Material", Material);
