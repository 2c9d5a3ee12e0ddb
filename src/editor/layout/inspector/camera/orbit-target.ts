import type { ArcRotateCamera } from "korvale";
import { Orbit } from "../../../../tools/camera/orbit.ts";
import { makeAxes } from "../axes.ts";
import { keepWhileCurrent } from "../stand-in.ts";

/** The target of an orbiting camera. Each write begins where the camera stood at first, so that undo leads back there exactly. */
class OrbitTarget {
	private first: Orbit;
	private last: Orbit;
	readonly target;

	constructor(readonly node: ArcRotateCamera) {
		const camera = node;
		this.first = this.last = new Orbit(camera);
		this.target = makeAxes(
			(axis) => camera.target[axis],
			(axis, value) => {
				if (!this.isCurrent) {
					this.first = new Orbit(camera);
				}
				const target = camera.target.clone();
				target[axis] = value;
				this.first.apply();
				camera.target = target;
				this.last = new Orbit(camera);
			},
		);
	}

	/** Nobody else has moved the camera since. */
	get isCurrent(): boolean {
		return this.last.isCurrent;
	}
}

/** What holds the `target` of a camera, until something else moves the camera. */
export const getOrbit = keepWhileCurrent((camera: ArcRotateCamera) => new OrbitTarget(camera));
