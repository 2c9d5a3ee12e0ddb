import type { ArcRotateCamera, Vector3 } from "korvale";

/**
 * Where an orbiting camera stands. It finds new angles whenever its position or its target moves, and rounding would leave
 * others after a move and its undo: who takes such a move back applies this.
 */
export class Orbit {
	private readonly _angles;
	private readonly _target: Vector3;

	constructor(private readonly _camera: ArcRotateCamera) {
		_camera.getWorldMatrix(); // angles follow only when somebody asks where the camera is
		this._angles = { alpha: _camera.alpha, beta: _camera.beta, radius: _camera.radius };
		this._target = _camera.target.clone();
	}

	/** Whether the camera still stands there. */
	get isCurrent(): boolean {
		const { _camera: camera, _angles: angles, _target: target } = this;
		camera.getWorldMatrix();
		const { alpha, beta, radius } = camera;
		return alpha === angles.alpha && beta === angles.beta && radius === angles.radius && camera.target.equals(target);
	}

	apply(): void {
		this._camera.target = this._target;
		Object.assign(this._camera, this._angles);
	}
}
