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
	getFocus({ position, width, height }, camera) {
		const half = new Vector3(width / 2, height / 2, 0);
		const box = { minimum: position.subtract(half), maximum: position.add(half) };
		return { target: position.clone(), position: getCameraFocusPositionFor(position, camera, box) };
	},
};
