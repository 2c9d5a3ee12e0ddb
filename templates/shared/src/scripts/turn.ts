import type { Mesh } from "@korvale/core/Meshes/mesh";
import { visibleAsNumber } from "korvale-editor-tools";

/** Turns the object that it is attached to. */
export default class Turn {
	@visibleAsNumber("Speed", { min: 0, max: 10, step: 0.1 })
	public speed: number = 1;

	public constructor(public mesh: Mesh) {}

	public onUpdate(): void {
		this.mesh.rotation.y += 0.01 * this.speed * this.mesh.getScene().getAnimationRatio();
	}
}
