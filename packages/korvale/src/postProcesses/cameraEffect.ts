// Post-processes of a camera: blur, bloom, reflections. Each effect is a class in this folder that holds
// plain values; the pass that draws it lies in draw/effects, under the same class name. To add one, write the class here and its
// pass there.

import type { Camera } from "../cameras/index.ts";
import type { Scene } from "../scene/index.ts";
import type { BaseTexture } from "../textures/index.ts";

/** Not among the effect's own values, which animations and drawing go through. */
const links = Symbol("links");

export abstract class CameraEffect {
	name: string;

	[links]: { scene: Scene; cameras: readonly Camera[]; isDisposed: boolean };

	constructor(name: string, scene: Scene, cameras: readonly Camera[]) {
		this.name = name;
		this[links] = { scene, cameras, isDisposed: false };
		for (const camera of cameras) {
			camera.attachPostProcess(this);
		}
	}

	abstract getClassName(): string;

	getScene(): Scene {
		return this[links].scene;
	}

	/** Whether it needs this texture, also in a stage that is switched off. */
	hasTexture(_texture: BaseTexture): boolean {
		return false;
	}

	/** It must know how far away each pixel is. */
	get _readsDepth(): boolean {
		return true;
	}

	/** The camera that it was made for, whichever one is active. */
	get camera(): Camera | null {
		return this[links].cameras[0] ?? null;
	}

	get isDisposed(): boolean {
		return this[links].isDisposed;
	}

	/** Leaves the cameras that it was made for. */
	dispose(): void {
		this[links].isDisposed = true;
		for (const camera of this[links].cameras) {
			camera.detachPostProcess(this);
		}
	}
}
