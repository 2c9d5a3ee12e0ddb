import { Vector3 } from "../maths/vector3.ts";
import type { Node } from "../scene/index.ts";

const [forward, up] = [Vector3.Forward(), Vector3.Up()];

/** Converts from the scene's left-handed coordinates to the right-handed ones of the browser's audio. */
export function toAudioSpace({ x, y, z }: Vector3): [x: number, y: number, z: number] {
	return [x, y, -z];
}

/** The position from which the sounds of an engine are heard. */
export class SceneListener {
	private _node: Node | null = null;

	get node(): Node | null {
		return this._node;
	}

	attach(node: Node | null): void {
		this._node = node;
	}

	/** Moves the browser's audio listener to the position of the node. */
	place(listener: AudioListener): void {
		const node = this._node;
		if (!node || node.isDisposed()) {
			return;
		}
		const world = node.getWorldMatrix();
		const position = toAudioSpace(world.getTranslation());
		const ahead = toAudioSpace(Vector3.TransformDirection(forward, world).normalize());
		const above = toAudioSpace(Vector3.TransformDirection(up, world).normalize());
		if (!listener.positionX) {
			// Firefox only has these methods.
			listener.setPosition(...position);
			listener.setOrientation(...ahead, ...above);
			return;
		}
		for (const [index, axis] of (["X", "Y", "Z"] as const).entries()) {
			listener[`position${axis}`].value = position[index]!;
			listener[`forward${axis}`].value = ahead[index]!;
			listener[`up${axis}`].value = above[index]!;
		}
	}
}
