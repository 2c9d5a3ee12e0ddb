import type { AbstractMesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture } from "./baseTexture.ts";

/** A square texture into which the renderer draws the scene, such as a shadow map. */
export class RenderTargetTexture extends BaseTexture {
	static readonly REFRESHRATE_RENDER_ONCE = 0;
	static readonly REFRESHRATE_RENDER_ONEVERYFRAME = 1;
	static readonly REFRESHRATE_RENDER_ONEVERYTWOFRAMES = 2;

	/** Null: all meshes of the scene. The list can be changed in place, and may contain a mesh more than once. */
	renderList: AbstractMesh[] | null = [];
	/** Called each time the texture is drawn. Can only exclude meshes of `renderList`. */
	renderListPredicate: ((mesh: AbstractMesh) => boolean) | null = null;
	/** Increases whenever `refreshRate` is set, so that a texture with a rate of 0 is drawn once more. */
	refreshVersion = 0;

	readonly noMipmap = true;

	_size: number;
	_refreshRate: number = RenderTargetTexture.REFRESHRATE_RENDER_ONEVERYFRAME;

	/** With `isListed` false, it belongs to another object, and isn't added to the scene's list. */
	constructor(name: string, size: number, scene: Scene, isListed = true) {
		super(scene);
		this.name = name;
		this._size = size;
		if (!isListed) {
			scene.removeTexture(this);
		}
	}

	override getClassName(): string {
		return "RenderTargetTexture";
	}

	override isReady(): boolean {
		return true;
	}

	/** 0: once. 1: every frame. n: every n-th frame. */
	get refreshRate(): number {
		return this._refreshRate;
	}

	set refreshRate(value: number) {
		this._refreshRate = value;
		this.refreshVersion++;
	}

	getRenderSize(): number {
		return this._size;
	}

	resize(size: number): void {
		this._size = size;
		this.refreshVersion++;
	}

	override getSize(): { width: number; height: number } {
		return { width: this._size, height: this._size };
	}

	override getBaseSize(): { width: number; height: number } {
		return this.getSize();
	}
}
