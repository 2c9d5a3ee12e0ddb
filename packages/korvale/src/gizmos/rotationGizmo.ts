import { Vector3 } from "../maths/vector3.ts";
import type { Node } from "../scene/node.ts";
import { TurnDrag, type Turned } from "./drags/turnDrag.ts";
import { Gizmo } from "./gizmo.ts";
import type { AxisHandle, Handle } from "./handle.ts";
import { buildRing, type GizmoAxis, gizmoAxes } from "./handleShapes.ts";
import type { UtilityLayer } from "./utilityLayer.ts";

/** Turns a node about an axis. */
export class RotationGizmo extends Gizmo {
	readonly xGizmo: AxisHandle;
	readonly yGizmo: AxisHandle;
	readonly zGizmo: AxisHandle;

	constructor(layer: UtilityLayer) {
		super(layer);
		const [x, y, z] = gizmoAxes;
		[this.xGizmo, this.yGizmo, this.zGizmo] = [this._addRing(x), this._addRing(y), this._addRing(z)];
	}

	/** Lights have a direction, but no rotation that could be recorded and taken back. */
	protected override canChange(node: Node): boolean {
		return (node as Partial<Turned>).rotation instanceof Vector3;
	}

	private _addRing(axis: GizmoAxis): Handle {
		const shapes = buildRing(this.layer.utilityLayerScene, axis);
		return this.addHandle({ name: `turn about ${axis.name}`, color: axis.color, ...shapes }, (node, ray) => {
			const turn = {
				center: this._root.position.clone(),
				direction: this.axisDirection(axis.direction),
				own: this.usesLocalAxes ? axis.direction : null,
				radius: this.size,
			};
			return new TurnDrag(node as Node & Turned, turn, () => this.snapDistance, ray); // `canChange` has looked
		});
	}
}
