import { type Camera, Vector3 } from "korvale";

/** Where a camera should look, and stand, to show an object. */
export interface Focus {
	target: Vector3;
	position?: Vector3;
}

export interface FocusOptions {
	/** Corners of the box to frame. */
	minimum: Vector3;
	maximum: Vector3;
	/** How far to stand back, as a multiple of the distance at which the box just fits. */
	distance?: number;
}

/** Where a camera should stand, on the side it is on now, to see a box around `target`. */
export function getCameraFocusPositionFor(target: Vector3, camera: Camera, { minimum, maximum, distance = 2 }: FocusOptions): Vector3 {
	const size = maximum.subtract(minimum);
	const aspect = camera.getEngine().getAspectRatio(camera);
	const verticalDistance = size.y / 2 / Math.tan(camera.fov / 2);
	const horizontalDistance = size.x / 2 / Math.tan((camera.fov * aspect) / 2);
	// Small and long things would begin nearer than `minZ`, where nothing is drawn.
	const minDistance = camera.minZ + size.length() / 2;
	const idealDistance = Math.max(verticalDistance * distance, horizontalDistance * distance, minDistance);

	const from = camera.globalPosition.clone();
	// From below the ground the user would see nothing.
	from.y = Math.abs(from.y);
	const offset = from.subtract(target);
	// In the very middle of the box there is no side: the camera goes backwards.
	const side = offset.length() > 1e-3 ? offset.normalize() : camera.getDirection(new Vector3(0, 0, -1));
	const position = target.add(side.scale(idealDistance));
	position.y += size.y / 4;
	return position;
}
