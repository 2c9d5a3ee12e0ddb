import type { PlainRecord } from "../misc/plainRecord.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import type { BaseTexture } from "../textures/index.ts";

const layerScene = Symbol("scene");

/** A texture that covers the whole view. The camera's effects don't change it. */
export class Layer {
	name: string;
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	texture: BaseTexture | null = null;
	isEnabled = true;
	/** Drawn behind the scene instead of in front of it. */
	isBackground = false;
	/** Comes back with what owns its texture. */
	doNotSerialize = true;

	/**
	 * Asked about each tap, in page pixels of the view, before what is behind the layer. "taken": the scene doesn't hear of it.
	 * "covered": only the layers behind don't.
	 */
	answerTap: ((x: number, y: number) => "taken" | "covered" | null) | null = null;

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

	/** Doesn't dispose the texture, which belongs to the caller. */
	dispose(): void {
		this.texture = this.answerTap = null;
		this.getScene().removeLayer(this);
	}
}
