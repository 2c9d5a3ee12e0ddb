import type { PlainRecord } from "../misc/plainRecord.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import type { BaseTexture } from "../textures/index.ts";

const layerScene = Symbol("scene");

/** A texture that fills the view, sharp and untouched by what the camera does to the scene. */
export class Layer {
	name: string;
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	texture: BaseTexture | null = null;
	isEnabled = true;
	/** Behind everything in the scene instead of before it. */
	isBackground = false;
	/** Comes back with what owns its texture. */
	doNotSerialize = true;

	[layerScene]: Scene;

	constructor(name: string, scene: Scene) {
		this.name = name;
		this[layerScene] = scene;
		scene.addLayer(this);
	}

	getClassName(): string {
		return "Layer";
	}

	getScene(): Scene {
		return this[layerScene];
	}

	/** The texture stays with whoever made it. */
	dispose(): void {
		this.texture = null;
		this.getScene().removeLayer(this);
	}
}
