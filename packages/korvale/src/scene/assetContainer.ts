import { Node } from "./node.ts";
import { listNames, ObjectLists } from "./objectLists.ts";
import type { Scene } from "./scene.ts";

/** Disposed, or a geometry that its last mesh has let go, while only the container had it. */
function hasEnded(object: object): boolean {
	const { isDisposed, _isUnlisted } = object as { isDisposed?: boolean | (() => boolean); _isUnlisted?: boolean }; // kinds differ in these
	return (typeof isDisposed === "function" ? isDisposed.call(object) : isDisposed) === true || _isUnlisted === true;
}

/**
 * What a file held, without being part of a scene. Taking an object out of its list keeps it when the container ends.
 */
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

	/** Ends everything that is still listed. */
	dispose(): void {
		for (const name of listNames.toReversed()) {
			for (const object of this[name].splice(0)) {
				if (object instanceof Node) {
					object.dispose(true); // its children one by one: one that was taken out of its list lives on
				} else {
					object.dispose();
				}
			}
		}
	}
}
