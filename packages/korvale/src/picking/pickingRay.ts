import type { Camera } from "../cameras/index.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Scene } from "../scene/index.ts";
import { sceneServices } from "../scene/services.ts";
import { Ray } from "./ray.ts";

/**
 * The ray through a point of the view, in page pixels from its top left corner, as a camera sees it: from the near plane
 * to the far plane. Beside the view, where nothing is drawn, it has a direction but no length.
 */
export function createPickingRay(scene: Scene, x: number, y: number, camera: Camera | null): Ray {
	if (!camera) {
		return new Ray(Vector3.Zero(), Vector3.Forward(), 0);
	}
	const engine = scene.getEngine();
	const { viewport } = camera;
	const across = (x / engine.hardwareScalingLevel / engine.getRenderWidth() - viewport.x) / viewport.width;
	// The viewport counts from the bottom, page pixels from the top.
	const up = (1 - y / engine.hardwareScalingLevel / engine.getRenderHeight() - viewport.y) / viewport.height;
	const intoView = camera.getProjectionMatrix().inverse();
	const near = Vector3.TransformPoint(new Vector3(across * 2 - 1, up * 2 - 1, 0), intoView);
	const world = camera.getWorldMatrix();
	const isPerspective = camera.getProjectionMatrix().m[15] === 0;
	// In view space the eye is the origin. Taken from there, and not from a far point, the direction is exact.
	const direction = isPerspective ? near.clone().normalize() : new Vector3(0, 0, 1);
	const isInView = across >= 0 && across <= 1 && up >= 0 && up <= 1;
	const length = isInView ? (camera.maxZ - camera.minZ) / direction.z : 0;
	const ray = new Ray(Vector3.TransformPoint(near, world), Vector3.TransformDirection(direction, world).normalize(), length);
	const height = engine.getRenderHeight() * engine.hardwareScalingLevel * viewport.height;
	const pixel = 2 / (camera.getProjectionMatrix().m[5]! * height);
	ray.pixelSize = isPerspective ? { atOrigin: pixel * near.z, perUnit: pixel * direction.z } : { atOrigin: pixel, perUnit: 0 };
	return ray;
}

sceneServices.createPickingRay = createPickingRay;
