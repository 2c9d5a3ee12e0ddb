import type { ArcRotateCamera, Vector3 } from "korvale";

/**
 * The exact state of an orbiting camera. It computes new angles whenever its position or target changes, and rounding would leave
 * them slightly different after a move and its undo. Apply this state to undo such a move.
 */
export class Orbit {
	private readonly _values;
	private readonly _target: Vector3;

	constructor(private readonly _camera: ArcRotateCamera) {
		_camera.getWorldMatrix(); // angles are only computed when the camera's position is read
		const { alpha, beta, radius, orthoLeft, orthoRight, orthoTop, orthoBottom } = _camera;
		this._values = { alpha, beta, radius, orthoLeft, orthoRight, orthoTop, orthoBottom }; // zooming changes the bounds, too
		this._target = _camera.target.clone();
	}

	/** Whether the camera still has this state. */
	get isCurrent(): boolean {
		const { _camera: camera, _values: values, _target: target } = this;
		camera.getWorldMatrix();
		const { alpha, beta, radius } = camera;
		return alpha === values.alpha && beta === values.beta && radius === values.radius && camera.target.equals(target);
	}

	apply(): void {
		this._camera.target = this._target;
		Object.assign(this._camera, this._values);
	}
}
