/*
 * Defines a light whose `position` places it relative to its parent; Light reads that field to
 * compose the matrix.
 */
import { Vector3 } from "../maths/vector3.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import { Light } from "./light.ts";

export class PointLight extends Light {
	static override serializedFields = { position: "vector3" } as const;

	position: Vector3;

	constructor(name: string, position: Vector3, scene: Scene) {
		super(name, scene);
		// A copy, so that moving the light leaves the caller's vector alone.
		this.position = position.clone();
	}

	override getClassName(): string {
		return "PointLight";
	}
}

RegisterNodeType("PointLight", (name, scene) => new PointLight(name, Vector3.Zero(), scene));
