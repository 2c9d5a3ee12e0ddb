/*
 * Builds three arms that scale along one axis each and a centre block that scales along all three.
 * Both kinds turn a pointer ray into a factor, where 1 means unchanged and null means that the ray
 * gives no usable answer. `_makeDrag` joins that reader with the affected axes and the snapping
 * settings into a `ScaleDrag`. Its cast to `Scaled` relies on `canChange`.
 */
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Ray } from "../picking/index.ts";
import type { Node } from "../scene/node.ts";
import { measureAlong, meetPlane } from "./drags/rayMaths.ts";
import { ScaleDrag, type Scaled } from "./drags/scaleDrag.ts";
import { Gizmo } from "./gizmo.ts";
import type { AxisHandle, Handle } from "./handle.ts";
import { buildCenterBlock, buildScaleArm, type GizmoAxis, gizmoAxes } from "./handleShapes.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

/** Stretches a node along its own axes, or all of it. */
export class ScaleGizmo extends Gizmo {
	/** Steps of `snapDistance` are added to the scale instead of multiplying it. */
	incrementalSnap = false;

	readonly xGizmo: AxisHandle;
	readonly yGizmo: AxisHandle;
	readonly zGizmo: AxisHandle;
	readonly uniformScaleGizmo: AxisHandle;

	constructor(layer: UtilityLayer) {
		super(layer);
		const [x, y, z] = gizmoAxes;
		[this.xGizmo, this.yGizmo, this.zGizmo] = [this._addArm(x), this._addArm(y), this._addArm(z)];
		this.uniformScaleGizmo = this._addCenter();
	}

	/** A scale has no meaning along the world's axes. */
	protected override get usesLocalAxes(): boolean {
		return true;
	}

	protected override canChange(node: Node): boolean {
		return (node as Partial<Scaled>).scaling instanceof Vector3;
	}

	private _makeDrag(node: Node, axes: readonly GizmoAxis["name"][], readFactor: (ray: Ray) => number | null): ScaleDrag {
		// Read at each call, so both settings can change during a drag.
		const steps = () => ({ step: this.snapDistance, isIncremental: this.incrementalSnap });
		return new ScaleDrag(node as Node & Scaled, axes, readFactor, steps); // `canChange` has looked
	}

	private _addArm(axis: GizmoAxis): Handle {
		const shapes = buildScaleArm(this.layer.utilityLayerScene, axis);
		return this.addHandle({ name: `scale ${axis.name}`, color: axis.color, ...shapes }, (node, ray) => {
			const center = this._root.position.clone();
			const direction = this.axisDirection(axis.direction);
			const measure = (now: Ray) => measureAlong(now, center, direction, ray.direction);
			const start = measure(ray);
			return this._makeDrag(node, [axis.name], (now) => {
				const distance = measure(now);
				// The factor is a ratio of distances from the centre: pressed at 2 and now at 3
				// gives 1.5, and at -1, beyond the centre, -0.5. A start of null or 0 has no
				// ratio, so the result stays null throughout that drag.
				return distance === null || !start ? null : distance / start;
			});
		});
	}

	/** Up and to the right makes the node larger. */
	private _addCenter(): Handle {
		const shapes = buildCenterBlock(this.layer.utilityLayerScene);
		return this.addHandle({ name: "scale", color: new Color3(0.8, 0.8, 0.8), ...shapes, priority: 2 }, (node, ray) => {
			const center = this._root.position.clone();
			const camera = this.layer.camera!; // no press without one
			const size = this.size;
			// The plane through the centre that faces the camera turns pointer movement into
			// movement in space.
			const facing = camera.getDirection(Vector3.Forward());
			const larger = camera.getDirection(new Vector3(1, 1, 0)).normalize();
			const start = meetPlane(ray, center, facing);
			const axes = gizmoAxes.map(({ name }) => name);
			return this._makeDrag(node, axes, (now) => {
				const point = meetPlane(now, center, facing);
				// Movement counts in gizmo sizes: with a size of 10, going 5 along `larger` gives
				// 1.5 and 5 the other way 0.5. Movement at right angles to `larger` leaves 1.
				return point && start ? 1 + point.subtract(start).dot(larger) / size : null;
			});
		});
	}
}
