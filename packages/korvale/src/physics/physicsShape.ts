import type { Vector3 } from "../maths/vector3.ts";
import type { Mesh } from "../meshes/index.ts";
import type { Scene } from "../scene/index.ts";
import type { TransformNode } from "../scene/transformNode.ts";
import type { PhysicsMaterialCombineMode, PhysicsShapeType } from "./physicsKinds.ts";

export interface PhysicsMaterial {
	/** From 0, as on ice. */
	friction?: number;
	/** 0: doesn't bounce. 1: bounces back to its initial height. */
	restitution?: number;
	/** Friction before a body starts to slide. The simulation has only one friction, and uses the larger value. */
	staticFriction?: number;
	frictionCombine?: PhysicsMaterialCombineMode;
	restitutionCombine?: PhysicsMaterialCombineMode;
}

export interface PhysicsShapeParameters {
	/** The mesh with the triangles of the shape. Default: the body's own node. */
	mesh?: Mesh;
	/** Width, height and depth of a box, instead of those of the node. */
	size?: Vector3;
}

/** The shape of a body. It has no size of its own: the simulation uses that of the node. */
export class PhysicsShape {
	readonly type: PhysicsShapeType;
	readonly parameters: PhysicsShapeParameters;
	/** Kilograms per cubic metre, for bodies without a mass. */
	density = 1000;
	material: PhysicsMaterial = { friction: 0.5, restitution: 0 };

	constructor(options: { type: PhysicsShapeType; parameters?: PhysicsShapeParameters }, _scene: Scene) {
		this.type = options.type;
		this.parameters = options.parameters ?? {};
	}

	getClassName(): string {
		return "PhysicsShape";
	}

	/** A shape for a clone of `node`, which has triangles of its own. */
	_cloneFor(node: TransformNode): PhysicsShape {
		const { mesh, ...parameters } = this.parameters;
		const isOwn = mesh === node || ("sourceMesh" in node && mesh === node.sourceMesh);
		const clone = new PhysicsShape({ type: this.type, parameters: { ...parameters, ...(mesh && !isOwn && { mesh }) } }, node.getScene());
		clone.density = this.density;
		clone.material = { ...this.material };
		return clone;
	}

	dispose(): void {}
}
