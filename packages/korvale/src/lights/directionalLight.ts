import { Vector3 } from "../maths/vector3.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import { Light } from "./light.ts";

/** A light like the sun, with the same direction everywhere. Its position only affects its shadow map. */
export class DirectionalLight extends Light {
	static override serializedFields = {
		position: "vector3",
		direction: "vector3",
		autoUpdateExtends: "value",
		shadowMinZ: "value",
		shadowMaxZ: "value",
		shadowFrustumSize: "value",
	} as const;

	position: Vector3;
	direction: Vector3;
	/** The shadow map covers exactly the objects that cast shadows. */
	autoUpdateExtends = true;
	shadowMinZ: number | null = null;
	shadowMaxZ: number | null = null;
	/** The side length of the area that the shadow map covers; 0: computed automatically. */
	shadowFrustumSize = 0;

	constructor(name: string, direction: Vector3, scene: Scene) {
		super(name, scene);
		this.direction = direction.clone();
		this.position = direction.scale(-1);
	}

	override getClassName(): string {
		return "DirectionalLight";
	}

	setDirectionToTarget(target: Vector3): Vector3 {
		this.direction = target.subtract(this.position).normalize();
		return this.direction;
	}
}

RegisterNodeType("DirectionalLight", (name, scene) => new DirectionalLight(name, new Vector3(0, -1, 0), scene));
