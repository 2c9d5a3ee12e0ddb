import { type TargetCamera, type TransformNode, type Vector3, writeRotation } from "korvale";
import { makeAxes } from "./axes.ts";
import { keepWhileCurrent } from "./stand-in.ts";

export type Turning = TransformNode | TargetCamera;

/** The Euler angles of a node that has a quaternion. Each write sets the whole quaternion. */
class EulerAngles {
	private readonly _angles: Vector3;
	readonly rotation: object;

	constructor(readonly node: Turning) {
		const first = node.rotationQuaternion!.clone();
		const firstAngles = first.toEulerAngles();
		const angles = firstAngles.clone();
		this._angles = angles;
		this.rotation = makeAxes(
			(axis) => angles[axis],
			(axis, value) => {
				angles[axis] = value;
				// Restores the exact original value, so that the next save has nothing to write.
				writeRotation(node, angles.equals(firstAngles) ? first : angles);
			},
		);
	}

	/** Whether the node still has this rotation. */
	get isCurrent(): boolean {
		const { x, y, z, w } = this._angles.toQuaternion();
		const now = this.node.rotationQuaternion!;
		// A quaternion and its opposite are the same rotation.
		return Math.abs(Math.abs(x * now.x + y * now.y + z * now.z + w * now.w) - now.length()) < 1e-9;
	}
}

const getEulerAngles = keepWhileCurrent((node: Turning) => new EulerAngles(node));

/**
 * The object whose `rotation` is edited in angles. Several triples of angles describe the same rotation, so the typed ones are
 * kept until something else rotates the node.
 */
export const getAngles = (node: Turning): { rotation: object } => (node.rotationQuaternion ? getEulerAngles(node) : node);
