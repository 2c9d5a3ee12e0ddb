import type { Geometry } from "../meshes/index.ts";
import { Node } from "./node.ts";
import { listNames, ObjectLists } from "./objectLists.ts";
import type { Scene } from "./scene.ts";

/** It was disposed, or is a geometry whose last mesh was disposed, while only the container had it. */
function hasEnded(object: object): boolean {
	const { isDisposed, _isUnlisted } = object as { isDisposed?: boolean | (() => boolean); _isUnlisted?: boolean }; // depends on the kind
	return (typeof isDisposed === "function" ? isDisposed.call(object) : isDisposed) === true || _isUnlisted === true;
}

/** The content of a file, without being part of a scene. To keep an object when the container is disposed, remove it from its list. */
export class AssetContainer extends ObjectLists {
	private readonly _scene: () => Scene;

	constructor(scene: Scene) {
		super();
		this._scene = () => scene;
	}

	get scene(): Scene {
		return this._scene();
	}

	addAllToScene(): void {
		for (const name of listNames) {
			for (const object of this[name]) {
				if (!hasEnded(object)) {
					this.scene._join(name, object);
				}
			}
		}
	}

	removeAllFromScene(): void {
		for (const name of listNames) {
			for (const object of this[name]) {
				this.scene._leave(name, object);
			}
		}
	}

	/** Disposes everything that is still listed. */
	dispose(): void {
		for (const name of listNames.toReversed()) {
			for (const object of this[name].splice(0)) {
				if (object instanceof Node) {
					object.dispose(true); // children are disposed one by one, except for those that were removed from their list
				} else if (!(object as Partial<Geometry>).meshes?.length) {
					object.dispose(); // meshes elsewhere may share a geometry
				}
			}
		}
	}
}
