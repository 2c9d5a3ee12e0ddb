/*
 * Finds the nearest sprite on a picking ray by testing each one as a flat rectangle in view space.
 * Each hit lowers the distance that later sprites must beat, and the last one, applied to the
 * world ray, gives the picked point. Without a camera, the result has no hit.
 */
import type { Camera } from "../cameras/index.ts";
import { Vector3 } from "../maths/vector3.ts";
import { PickingInfo } from "../picking/pickingInfo.ts";
import type { Scene } from "../scene/index.ts";
import { sceneServices } from "../scene/services.ts";
import type { Sprite } from "./sprite.ts";

const center = new Vector3();

/** The nearest sprite under a point of the view, in page pixels from its top left corner. Its whole quad counts. */
export function pickSprite(
	scene: Scene,
	x: number,
	y: number,
	predicate?: (sprite: Sprite) => boolean,
	camera?: Camera | null,
): PickingInfo {
	const info = new PickingInfo();
	const eye = camera ?? scene.activeCamera;
	info.ray = scene.createPickingRay(x, y, eye);
	if (!eye) {
		return info;
	}
	// Sprites face the camera, so in its own space each lies in a plane across the view.
	const view = eye.getViewMatrix();
	const origin = Vector3.TransformPoint(info.ray.origin, view);
	const direction = Vector3.TransformDirection(info.ray.direction, view);
	let nearest = info.ray.length;
	for (const manager of scene.spriteManagers) {
		const toView = manager.parent ? manager.parent.getWorldMatrix().multiply(view) : view;
		const { scale } = manager;
		for (const sprite of manager.isPickable ? manager.sprites.slice(0, manager.capacity) : []) {
			// A predicate replaces the visibility test, so it can accept hidden sprites.
			if (predicate ? !predicate(sprite) : !sprite.isVisible) {
				continue;
			}
			Vector3.TransformPoint(sprite.position, toView, center);
			const distance = (center.z - origin.z) / direction.z;
			// Written as a negation so that NaN, from a ray within the sprite's plane, is rejected
			// too.
			if (!(distance >= 0 && distance < nearest)) {
				continue;
			}
			const across = origin.x + direction.x * distance - center.x;
			const up = origin.y + direction.y * distance - center.y;
			const [sine, cosine] = [Math.sin(sprite.angle), Math.cos(sprite.angle)];
			// Turns the offset back by the angle into the sprite's own axes: at a quarter turn, an
			// offset of 1 upwards is measured against the width.
			const isInside =
				Math.abs(across * cosine + up * sine) <= (Math.abs(sprite.width) * scale) / 2 &&
				Math.abs(up * cosine - across * sine) <= (Math.abs(sprite.height) * scale) / 2;
			if (isInside) {
				nearest = distance;
				info.hit = true;
				info.pickedSprite = sprite;
			}
		}
	}
	if (info.hit) {
		info.distance = nearest;
		info.pickedPoint = info.ray.origin.add(info.ray.direction.scale(nearest));
	}
	return info;
}

sceneServices.pickSprite = pickSprite;
