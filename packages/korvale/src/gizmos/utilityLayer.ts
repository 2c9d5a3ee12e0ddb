import type { Camera } from "../cameras/index.ts";
import { createHelperScene } from "../scene/helperScene.ts";
import type { Scene } from "../scene/scene.ts";
import { LayerPointer } from "./layerPointer.ts";

/** A separate scene that is drawn over another one with the same camera, for gizmos and markers. */
export class UtilityLayer {
	readonly originalScene: Scene;
	readonly utilityLayerScene: Scene;
	/** With false, nothing in this layer reacts to the pointer. */
	pickingEnabled = true;
	shouldRender = true;

	readonly pointer: LayerPointer;
	private _isDisposed = false;

	constructor(scene: Scene) {
		this.originalScene = scene;
		this.utilityLayerScene = createHelperScene(scene.getEngine());
		this.utilityLayerScene.autoClear = false;
		this.pointer = new LayerPointer(this);
		scene.onAfterRenderObservable.add(this._render);
		scene.onDisposeObservable.add(this._end);
	}

	/** The camera of the view that the user controls. */
	get camera(): Camera | null {
		return this.originalScene.activeCamera;
	}

	private readonly _render = (): void => {
		this.utilityLayerScene.activeCamera = this.camera;
		// Additional views show what their own camera sees.
		if (this.shouldRender && this.camera && this.originalScene.getEngine().isInMainView) {
			this.utilityLayerScene.render();
		}
	};

	private readonly _end = (): void => this.dispose();

	dispose(): void {
		if (this._isDisposed) {
			return;
		}
		this._isDisposed = true;
		this.originalScene.onAfterRenderObservable.remove(this._render);
		this.originalScene.onDisposeObservable.remove(this._end);
		this.pointer.dispose();
		this.utilityLayerScene.activeCamera = null;
		this.utilityLayerScene.dispose();
	}
}
