/*
 * Defines a light with a direction but no `position`, for which Light composes an identity local
 * matrix, so it adds no offset to its parent's.
 */
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import { Light } from "./light.ts";

/** Ambient light: `diffuse` from the side of `direction`, `groundColor` from the other. */
export class HemisphericLight extends Light {
	static override serializedFields = { direction: "vector3", groundColor: "color3" } as const;

	direction: Vector3;
	groundColor = new Color3(0, 0, 0);

	constructor(name: string, direction: Vector3, scene: Scene) {
		super(name, scene);
		// A copy, so that the light doesn't change with the caller's vector.
		this.direction = direction.clone();
	}

	override getClassName(): string {
		return "HemisphericLight";
	}
}

// Light.Parse builds the light with this default, then reads the record's fields.
RegisterNodeType("HemisphericLight", (name, scene) => new HemisphericLight(name, new Vector3(0, 1, 0), scene));
