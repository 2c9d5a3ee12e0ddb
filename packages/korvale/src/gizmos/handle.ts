import type { Camera } from "../cameras/index.ts";
import { StandardMaterial } from "../materials/standardMaterial.ts";
import { Color3 } from "../maths/color.ts";
import type { Vector3 } from "../maths/vector3.ts";
import type { Mesh } from "../meshes/index.ts";
import type { Ray } from "../picking/index.ts";
import type { TransformNode } from "../scene/transformNode.ts";
import type { Gizmo } from "./gizmo.ts";
import type { HandleGesture } from "./layerPointer.ts";

const hoverColor = new Color3(1, 0.85, 0.1);

/** A part of a gizmo that can be dragged. */
export interface AxisHandle {
	isEnabled: boolean;
	/** In the colour of its axis. */
	readonly coloredMaterial: StandardMaterial;
	/** While the pointer is over it. */
	readonly hoverMaterial: StandardMaterial;
}

export interface HandleOptions {
	name: string;
	color: Color3;
	/** The visible part, in the space of the gizmo, where an axis has length 1. */
	shapes: Mesh[];
	/** The part that reacts to the pointer, slightly larger than the visible one. */
	grip: Mesh;
	/** An arrow along this axis of the gizmo disappears when it is seen from its tip: there, few pixels stand for many units. */
	arrow?: Vector3;
	/** If several handles are under the pointer, the one with the highest priority is used, then the nearest. */
	priority?: number;
	begin(ray: Ray): HandleGesture | null;
}

export class Handle implements AxisHandle {
	readonly coloredMaterial: StandardMaterial;
	readonly hoverMaterial: StandardMaterial;
	readonly grip: Mesh;
	readonly priority: number;
	readonly arrow: Vector3 | undefined;

	private readonly _shapes: Mesh[];
	private readonly _begin: (ray: Ray) => HandleGesture | null;
	private _isEnabled = true;
	private _isSeenFromTip = false;

	constructor(
		private readonly _gizmo: Gizmo,
		root: TransformNode,
		options: HandleOptions,
	) {
		this.grip = options.grip;
		this.priority = options.priority ?? 0;
		this.arrow = options.arrow;
		this._shapes = options.shapes;
		this._begin = options.begin;
		this.coloredMaterial = makeMaterial(`${options.name} colour`, options.color, root);
		this.hoverMaterial = makeMaterial(`${options.name} hover`, hoverColor, root);
		for (const mesh of [...this._shapes, this.grip]) {
			mesh.name = options.name;
			mesh.parent = root;
			mesh.material = this.coloredMaterial;
		}
		this.grip.isVisible = false;
		_gizmo.layer.pointer.handles.add(this);
	}

	get isEnabled(): boolean {
		return this._isEnabled;
	}

	set isEnabled(value: boolean) {
		this._isEnabled = value;
		this._show();
	}

	set isSeenFromTip(value: boolean) {
		if (value !== this._isSeenFromTip) {
			this._isSeenFromTip = value;
			this._show();
		}
	}

	private _show(): void {
		for (const mesh of [...this._shapes, this.grip]) {
			mesh.setEnabled(this._isEnabled && !this._isSeenFromTip);
		}
	}

	/** Updates its transform, and returns whether it can be dragged now. */
	isGraspable(camera: Camera): boolean {
		return this._isEnabled && this._gizmo.place(camera) && !this._isSeenFromTip;
	}

	setHovered(isHovered: boolean): void {
		for (const mesh of this._shapes) {
			mesh.material = isHovered ? this.hoverMaterial : this.coloredMaterial;
		}
	}

	begin(ray: Ray): HandleGesture | null {
		return this._begin(ray);
	}

	dispose(): void {
		this._gizmo.layer.pointer.forget(this);
		for (const mesh of [...this._shapes, this.grip]) {
			mesh.dispose();
		}
		this.coloredMaterial.dispose();
		this.hoverMaterial.dispose();
	}
}

function makeMaterial(name: string, color: Color3, root: TransformNode): StandardMaterial {
	const material = new StandardMaterial(name, root.getScene());
	material.disableLighting = true;
	material.emissiveColor = color.clone();
	material.diffuseColor = new Color3(0, 0, 0);
	material.specularColor = new Color3(0, 0, 0);
	material.fogEnabled = false;
	return material;
}
