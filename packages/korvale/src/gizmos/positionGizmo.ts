/*
 * Builds the handles that move a node: arrows for single axes and squares for planes, all made in
 * the utility layer's scene. Each handle comes with a callback that fixes the centre and
 * directions at the start of a drag and wraps them in a measure function, which turns a pointer
 * ray into distances for `MoveDrag`. An arrow measures one distance and a square two, in the same
 * order as the directions given to the drag. The casts to `Positioned` rely on `canChange`.
 */
import type { Node } from "../scene/node.ts";
import { MoveDrag, type Positioned } from "./drags/moveDrag.ts";
import { measureAlong, meetPlane } from "./drags/rayMaths.ts";
import { Gizmo } from "./gizmo.ts";
import type { AxisHandle, Handle } from "./handle.ts";
import { buildArrow, buildPlaneQuad, type GizmoAxis, gizmoAxes } from "./handleShapes.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

/** Moves a node along an axis, or over a plane. */
export class PositionGizmo extends Gizmo {
	readonly xGizmo: AxisHandle;
	readonly yGizmo: AxisHandle;
	readonly zGizmo: AxisHandle;
	/** Each stands for the plane across its axis. */
	readonly xPlaneGizmo: AxisHandle;
	readonly yPlaneGizmo: AxisHandle;
	readonly zPlaneGizmo: AxisHandle;

	constructor(layer: UtilityLayer) {
		super(layer);
		const [x, y, z] = gizmoAxes;
		[this.xGizmo, this.yGizmo, this.zGizmo] = [this._addArrow(x), this._addArrow(y), this._addArrow(z)];
		[this.xPlaneGizmo, this.yPlaneGizmo, this.zPlaneGizmo] = [this._addPlane(x), this._addPlane(y), this._addPlane(z)];
		// The setter goes over the plane handles, so it can only run once they are assigned.
		// Planes start out disabled.
		this.planarGizmoEnabled = false;
	}

	get planarGizmoEnabled(): boolean {
		// One enabled plane is enough for true, while the setter switches all three.
		return this.xPlaneGizmo.isEnabled || this.yPlaneGizmo.isEnabled || this.zPlaneGizmo.isEnabled;
	}

	set planarGizmoEnabled(value: boolean) {
		for (const handle of [this.xPlaneGizmo, this.yPlaneGizmo, this.zPlaneGizmo]) {
			handle.isEnabled = value;
		}
	}

	protected override canChange(node: Node): boolean {
		return "position" in node;
	}

	private _addArrow(axis: GizmoAxis): Handle {
		const shapes = buildArrow(this.layer.utilityLayerScene, axis);
		return this.addHandle({ name: `move ${axis.name}`, color: axis.color, arrow: axis.direction, ...shapes }, (node, ray) => {
			// Cloned, so that distances keep counting from one fixed point when `_root` moves.
			const center = this._root.position.clone();
			const direction = this.axisDirection(axis.direction);
			const measure = (now: typeof ray) => [measureAlong(now, center, direction, ray.direction)];
			return new MoveDrag(node as Node & Positioned, [direction], measure, () => this.snapDistance, ray); // `canChange` has looked
		});
	}

	private _addPlane(axis: GizmoAxis): Handle {
		const shapes = buildPlaneQuad(this.layer.utilityLayerScene, axis);
		return this.addHandle({ name: `move across ${axis.name}`, color: axis.color, ...shapes, priority: 1 }, (node, ray) => {
			const center = this._root.position.clone();
			const normal = this.axisDirection(axis.direction);
			const sides = gizmoAxes.filter((other) => other !== axis).map((other) => this.axisDirection(other.direction));
			const measure = (now: typeof ray) => {
				// A ray that misses the plane gives null for both sides. With world axes and the z
				// plane, a hit 3 right of and 4 above the centre gives [3, 4].
				const point = meetPlane(now, center, normal)?.subtract(center);
				return sides.map((side) => point?.dot(side) ?? null);
			};
			return new MoveDrag(node as Node & Positioned, sides, measure, () => this.snapDistance, ray); // `canChange` has looked
		});
	}
}
