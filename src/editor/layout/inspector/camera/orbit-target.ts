import type { ArcRotateCamera } from "korvale";
import { Orbit } from "../../../edits/orbit.ts";
import { makeAxes } from "../axes.ts";
import { keepWhileCurrent } from "../stand-in.ts";

/** The target of an orbiting camera. Each write starts from the camera's original position, so that undo restores it exactly. */
class OrbitTarget {
	private _first: Orbit;
	private _last: Orbit;
	readonly target;

	constructor(readonly node: ArcRotateCamera) {
		const camera = node;
		this._first = this._last = new Orbit(camera);
		this.target = makeAxes(
			(axis) => camera.target[axis],
			(axis, value) => {
				if (!this.isCurrent) {
					this._first = new Orbit(camera);
				}
				const target = camera.target.clone();
				target[axis] = value;
				this._first.apply();
				camera.target = target;
				this._last = new Orbit(camera);
			},
		);
	}

	/** Whether nothing else has moved the camera since. */
	get isCurrent(): boolean {
		return this._last.isCurrent;
	}
}

/** The object whose `target` is edited; the same one until something else moves the camera. */
export const getOrbit = keepWhileCurrent((camera: ArcRotateCamera) => new OrbitTarget(camera));
