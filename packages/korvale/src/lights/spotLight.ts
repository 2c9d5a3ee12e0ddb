import { Vector3 } from "../maths/vector3.ts";
import { RegisterNodeType } from "../misc/registries.ts";
import type { Scene } from "../scene/scene.ts";
import { Light } from "./light.ts";

export class SpotLight extends Light {
	static override serializedFields = {
		position: "vector3",
		direction: "vector3",
		angle: "value",
		innerAngle: "value",
		exponent: "value",
		shadowAngleScale: "value",
	} as const;

	position: Vector3;
	direction: Vector3;
	/** The angle of the whole cone, in radians. */
	angle: number;
	/** The angle of the inner cone with full intensity; 0: the intensity falls from the centre, according to `exponent`. */
	innerAngle = 0;
	exponent: number;
	/** The cone of the shadow map relative to that of the light. */
	shadowAngleScale = 1;

	constructor(name: string, position: Vector3, direction: Vector3, angle: number, exponent: number, scene: Scene) {
		super(name, scene);
		this.position = position.clone();
		this.direction = direction.clone();
		this.angle = angle;
		this.exponent = exponent;
	}

	override getClassName(): string {
		return "SpotLight";
	}

	setDirectionToTarget(target: Vector3): Vector3 {
		this.direction = target.subtract(this.position).normalize();
		return this.direction;
	}
}

RegisterNodeType("SpotLight", (name, scene) => new SpotLight(name, Vector3.Zero(), new Vector3(0, -1, 0), Math.PI / 2, 2, scene));
