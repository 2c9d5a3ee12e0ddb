import type { Vector3 } from "../maths/vector3.ts";
import type { Mesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import type { PhysicsMaterialCombineMode, PhysicsShapeType } from "./physicsKinds.ts";

export interface PhysicsMaterial {
	/** From 0, as on ice. */
	friction?: number;
	/** 0: comes to rest where it falls. 1: bounces back to where it came from. */
	restitution?: number;
	/** Holds a body that doesn't slide yet. The simulation knows one friction only: the larger of both counts. */
	staticFriction?: number;
	frictionCombine?: PhysicsMaterialCombineMode;
	restitutionCombine?: PhysicsMaterialCombineMode;
}

export interface PhysicsShapeParameters {
	/** The mesh whose triangles the shape has. Without it those of the body's own node. */
	mesh?: Mesh;
	/** Width, height and depth of a box, instead of those of the node. */
	size?: Vector3;
}

/** The form of a body. It has no size of its own: the simulation measures the node on which it comes to stand. */
export class PhysicsShape {
	readonly type: PhysicsShapeType;
	readonly parameters: PhysicsShapeParameters;
	/** Kilograms in a cubic metre; counts for bodies without a mass. */
	density = 1000;
	material: PhysicsMaterial = { friction: 0.5, restitution: 0 };

	constructor(options: { type: PhysicsShapeType; parameters?: PhysicsShapeParameters }, _scene: Scene) {
		this.type = options.type;
		this.parameters = options.parameters ?? {};
	}

	getClassName(): string {
		return "PhysicsShape";
	}

	dispose(): void {}
}
