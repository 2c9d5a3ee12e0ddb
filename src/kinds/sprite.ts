/*
 * Describes sprites as an object kind: how they are cloned, and from where a camera looks at them.
 * Clones join the manager of their source.
 */
import { Sprite, Vector3 } from "korvale";
import { Image } from "lucide-react";
import { getCameraFocusPositionFor } from "../tools/camera/focus.ts";
import type { ObjectKind } from "./kind.ts";

export const sprite: ObjectKind<Sprite> = {
	classNames: ["Sprite"],
	icon: Image,
	isNumbered: true,
	getHolder: ({ manager }) => manager.sprites,
	clone(source, name) {
		const record = source.serialize();
		const clone = Sprite.Parse({ ...record, name }, source.manager);
		clone.metadata = record.metadata ?? null;
		return clone;
	},
	getFocus(sprite, camera) {
		const target = sprite.getAbsolutePosition();
		// Half the drawn size: a width of 2 and a height of 4 at a manager scale of 1 give (1, 2,
		// 0), so the box reaches that far to both sides of the centre.
		const half = new Vector3(sprite.width, sprite.height, 0).scale(sprite.manager.scale / 2);
		const box = { minimum: target.subtract(half), maximum: target.add(half) };
		return { target, position: getCameraFocusPositionFor(target, camera, box) };
	},
};
