import { Quaternion } from "@korvale/core/Maths/math";
import type { Mesh } from "@korvale/core/Meshes/mesh";
import { visibleAsNumber } from "korvale-editor-tools";

/** Turns the object that it is attached to. */
export default class Turn {
	@visibleAsNumber("Speed", { min: 0, max: 10, step: 0.1 })
	public speed: number = 1;

	public constructor(public mesh: Mesh) {}

	public onUpdate(): void {
		const angle = 0.01 * this.speed * this.mesh.getScene().getAnimationRatio();
		const { rotation, rotationQuaternion } = this.mesh;
		if (rotationQuaternion) {
			// Imported models have one, and as long as they do, their angles mean nothing.
			this.mesh.rotationQuaternion = Quaternion.FromEulerAngles(0, angle, 0).multiply(rotationQuaternion);
		} else {
			rotation.y += angle;
		}
	}
}
