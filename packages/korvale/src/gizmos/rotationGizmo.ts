/*
 * Builds one ring for each axis and starts the drag that suits the node. Nodes with a `rotation`
 * vector get a `RotateDrag`, nodes that have only a `direction` vector an `AimDrag`. Both receive
 * the same description of the ring, taken when the drag starts, and a function for the snapping
 * step.
 */
import { ArcRotateCamera } from "../cameras/arcRotateCamera.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Node } from "../scene/node.ts";
import { AimDrag, type Aimed } from "./drags/aimDrag.ts";
import { RotateDrag, type Turned } from "./drags/rotateDrag.ts";
import { Gizmo } from "./gizmo.ts";
import type { AxisHandle, Handle } from "./handle.ts";
import { buildRing, type GizmoAxis, gizmoAxes } from "./handleShapes.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

const isTurned = (node: Node): node is Node & Turned => (node as Partial<Turned>).rotation instanceof Vector3;
/** Lights have a direction, but for point lights. */
const isAimed = (node: Node): node is Node & Aimed => !isTurned(node) && (node as Partial<Aimed>).direction instanceof Vector3;

/** Rotates a node about an axis. */
export class RotationGizmo extends Gizmo {
	readonly xGizmo: AxisHandle;
	readonly yGizmo: AxisHandle;
	readonly zGizmo: AxisHandle;

	constructor(layer: UtilityLayer) {
		super(layer);
		const [x, y, z] = gizmoAxes;
		[this.xGizmo, this.yGizmo, this.zGizmo] = [this._addRing(x), this._addRing(y), this._addRing(z)];
	}

	/** An orbiting camera always looks at its target. */
	protected override canChange(node: Node): boolean {
		// An `ArcRotateCamera` that counts as turned fails both halves, because `isAimed` refuses
		// whatever `isTurned` accepts.
		return (isTurned(node) && !(node instanceof ArcRotateCamera)) || isAimed(node);
	}

	private _addRing(axis: GizmoAxis): Handle {
		const shapes = buildRing(this.layer.utilityLayerScene, axis);
		return this.addHandle({ name: `turn about ${axis.name}`, color: axis.color, ...shapes }, (node, ray) => {
			// Centre, direction and radius stay as they were at the start of the drag. `own` is
			// null when the ring follows the world's axes.
			const ring = {
				center: this._root.position.clone(),
				direction: this.axisDirection(axis.direction),
				own: this.usesLocalAxes ? axis.direction : null,
				radius: this.size,
			};
			// A function, so that a changed `snapDistance` counts from the next call on.
			const step = () => this.snapDistance;
			return isAimed(node) ? new AimDrag(node, ring, step, ray) : new RotateDrag(node as Node & Turned, ring, step, ray); // `canChange` has looked
		});
	}
}
