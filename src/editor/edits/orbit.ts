import type { ArcRotateCamera, Vector3 } from "korvale";

/**
 * Where an orbiting camera stands. It finds new angles whenever its position or its target moves, and rounding would leave
 * others after a move and its undo: who takes such a move back applies this.
 */
export class Orbit {
	private readonly angles;
	private readonly target: Vector3;

	constructor(private readonly camera: ArcRotateCamera) {
		camera.getWorldMatrix(); // angles follow only when somebody asks where the camera is
		this.angles = { alpha: camera.alpha, beta: camera.beta, radius: camera.radius };
		this.target = camera.target.clone();
	}

	/** Whether the camera still stands there. */
	get isCurrent(): boolean {
		const { camera, angles, target } = this;
		camera.getWorldMatrix();
		const { alpha, beta, radius } = camera;
		return alpha === angles.alpha && beta === angles.beta && radius === angles.radius && camera.target.equals(target);
	}

	apply(): void {
		this.camera.target = this.target;
		Object.assign(this.camera, this.angles);
	}
}
