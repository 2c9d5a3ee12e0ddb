// A gizmo is shown at a node and changes one of its values: position, rotation or scaling. The calculations are in drags/, with a
// file for each kind of drag; the shapes are in handleShapes.ts.

import { Camera } from "../cameras/camera.ts";
import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { Observable } from "../misc/observable.ts";
import type { Ray } from "../picking/index.ts";
import type { Node } from "../scene/node.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { type AxisHandle, Handle, type HandleOptions } from "./handle.ts";
import type { HandleGesture } from "./layerPointer.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

export const GizmoCoordinatesMode = { World: 0, Local: 1 } as const;

/** Length of an axis as a share of the view's height. */
const axisLength = 0.075;

/** The cosine of 15°. */
const nearlyParallel = Math.cos(Math.PI / 12);

/** One kind of change to the dragged node. `apply` changes the node, and returns whether anything is different. */
export interface Drag {
	apply(ray: Ray): boolean;
	/** Restores the values from before the drag. */
	restore(): void;
}

export abstract class Gizmo {
	readonly layer: UtilityLayer;
	/** With 1, an axis is as long as 7.5 % of the view's height. */
	scaleRatio = 1;
	coordinatesMode: number = GizmoCoordinatesMode.Local;
	/** The step size of a drag in units, radians or scale; 0: no steps. */
	snapDistance = 0;
	isEnabled = true;
	/** The last drag was cancelled by Escape, or because the gizmo was disposed. All values were restored. */
	wasCancelled = false;

	abstract readonly xGizmo: AxisHandle;
	abstract readonly yGizmo: AxisHandle;
	abstract readonly zGizmo: AxisHandle;

	readonly onDragStartObservable = new Observable<Gizmo>();
	/** The node has moved already. */
	readonly onDragObservable = new Observable<Gizmo>();
	readonly onDragEndObservable = new Observable<Gizmo>();

	protected readonly _root: TransformNode;
	protected readonly _handles: Handle[] = [];
	private _attachedNode: Node | null = null;
	private _isDragging = false;

	constructor(layer: UtilityLayer) {
		this.layer = layer;
		this._root = new TransformNode("gizmo", layer.utilityLayerScene);
		this._root.rotationQuaternion = new Quaternion();
		this._root.setEnabled(false);
		layer.utilityLayerScene.onBeforeRenderObservable.add(this._placeForView);
	}

	/** The node to change. With null, nothing is shown. */
	get attachedNode(): Node | null {
		return this._attachedNode;
	}

	set attachedNode(node: Node | null) {
		this._attachedNode = node ?? null;
	}

	get isDragging(): boolean {
		return this._isDragging;
	}

	get isHovered(): boolean {
		const active = this.layer.pointer.activeHandle;
		return active !== null && this._handles.includes(active);
	}

	/** Lights have no scaling, and some have no position, so there is nothing to drag. */
	protected abstract canChange(node: Node): boolean;

	protected get usesLocalAxes(): boolean {
		// A billboard has no fixed orientation in the world.
		const billboardMode = (this._attachedNode as Partial<TransformNode> | null)?.billboardMode;
		return this.coordinatesMode === GizmoCoordinatesMode.Local || !!billboardMode;
	}

	private readonly _placeForView = (): void => {
		const { activeCamera } = this.layer.utilityLayerScene;
		if (this.layer.originalScene.getEngine().isDozing) {
			return;
		}
		this._root.setEnabled(activeCamera !== null && this.place(activeCamera));
	};

	/** Moves the gizmo to its node, and scales it for this camera. Returns false when there is nothing to show. */
	place(camera: Camera): boolean {
		const node = this._attachedNode;
		if (!this.isEnabled || !node || node.isDisposed() || node === (camera as Node) || !this.canChange(node)) {
			return false;
		}
		const world = node.getWorldMatrix();
		this._root.position.copyFrom(world.getTranslation());
		if (this.usesLocalAxes) {
			world.decompose(undefined, this._root.rotationQuaternion!);
		} else {
			this._root.rotationQuaternion!.set(0, 0, 0, 1);
		}
		const size = viewHeightAt(this._root.position, camera) * axisLength * this.scaleRatio;
		this._root.scaling.set(size, size, size);
		if (!this._isDragging) {
			this._hideArrowsFromTip(camera);
		}
		return size > 0;
	}

	private _hideArrowsFromTip(camera: Camera): void {
		const isFlat = camera.mode === Camera.ORTHOGRAPHIC_CAMERA;
		const sight = (isFlat ? camera.getForwardRay().direction : this._root.position.subtract(camera.globalPosition)).normalize();
		for (const handle of this._handles) {
			handle.isSeenFromTip = handle.arrow !== undefined && Math.abs(this.axisDirection(handle.arrow).dot(sight)) > nearlyParallel;
		}
	}

	/** World length of an axis at present. */
	protected get size(): number {
		return this._root.scaling.x;
	}

	/** The world direction of one of the gizmo's axes, without rounding errors if it is a world axis. */
	protected axisDirection(axis: Vector3): Vector3 {
		return Vector3.TransformDirection(axis, this._root.rotationQuaternion!.toRotationMatrix(new Matrix()));
	}

	protected addHandle(options: Omit<HandleOptions, "begin">, makeDrag: (node: Node, ray: Ray) => Drag): Handle {
		const begin = (ray: Ray) => (this._attachedNode ? this._beginDrag(makeDrag(this._attachedNode, ray)) : null);
		const handle = new Handle(this, this._root, { ...options, begin });
		this._handles.push(handle);
		return handle;
	}

	private _beginDrag(drag: Drag): HandleGesture {
		this._isDragging = true;
		this.wasCancelled = false;
		this.onDragStartObservable.notify(this);
		const finish = () => {
			this._isDragging = false;
			this.onDragEndObservable.notify(this);
		};
		return {
			move: (ray) => {
				if (drag.apply(ray)) {
					this.onDragObservable.notify(this);
				}
			},
			finish,
			cancel: () => {
				drag.restore();
				this.wasCancelled = true;
				this.onDragObservable.notify(this);
				finish();
			},
		};
	}

	dispose(): void {
		for (const handle of this._handles.splice(0)) {
			handle.dispose();
		}
		this.layer.utilityLayerScene.onBeforeRenderObservable.remove(this._placeForView);
		this._root.dispose();
		this._attachedNode = null;
		for (const event of [this.onDragStartObservable, this.onDragObservable, this.onDragEndObservable]) {
			event.clear();
		}
	}
}

/** The height of the visible part of the world at the distance of a point. */
export function viewHeightAt(point: Vector3, camera: Camera): number {
	const { m } = camera.getProjectionMatrix();
	if (camera.mode === Camera.ORTHOGRAPHIC_CAMERA) {
		return Math.abs(2 / m[5]!);
	}
	const depth = Vector3.TransformPoint(point, camera.getViewMatrix()).z;
	return Math.max(0, (2 * depth) / m[5]!);
}
