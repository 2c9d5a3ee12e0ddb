import { Matrix, type Scene, Vector2, Vector3 } from "korvale";

/** Projects a point of the world to the viewport, in page pixels relative to its canvas. */
export function projectVectorOnScreen(point: Vector3, scene: Scene): Vector2 {
	const camera = scene.activeCamera;
	if (!camera) {
		return Vector2.Zero();
	}
	const engine = scene.getEngine();
	const viewport = camera.viewport.toPixels(engine.getRenderWidth(), engine.getRenderHeight());
	const projected = Vector3.Project(point, Matrix.Identity(), scene.getTransformMatrix(), viewport);
	return new Vector2(projected.x, projected.y).scaleInPlace(engine.hardwareScalingLevel);
}
