import type { TransformNode, Vector3 } from "korvale";
import { EditorInspectorVectorField } from "../../fields/vector.tsx";

/** The Euler angles of a node that turns by a quaternion; each write sets the whole quaternion. */
class EulerProxy {
	private readonly _angles: Vector3;
	readonly rotation: object;

	constructor(node: TransformNode) {
		const angles = node.rotationQuaternion!.toEulerAngles();
		this._angles = angles;
		this.rotation = Object.defineProperties(
			{},
			Object.fromEntries(
				(["x", "y", "z"] as const).map((axis) => [
					axis,
					{
						enumerable: true,
						get: () => this._angles[axis],
						set: (value: number) => {
							this._angles[axis] = value;
							node.rotationQuaternion?.copyFrom(this._angles.toQuaternion());
						},
					},
				]),
			),
		);
	}
}

/** The "Rotation" field of every inspector that has one: degrees, for Euler angles and quaternions alike. */
export function getRotationInspector(node: TransformNode, onFinishChange?: () => void) {
	return (
		<EditorInspectorVectorField
			asDegrees
			step={0.1}
			label="Rotation"
			object={node.rotationQuaternion ? new EulerProxy(node) : node}
			property="rotation"
			onFinishChange={() => onFinishChange?.()}
		/>
	);
}
