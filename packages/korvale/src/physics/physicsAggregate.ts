import type { Vector3 } from "../maths/vector3.ts";
import type { Mesh } from "../meshes/index.ts";
import type { TransformNode } from "../scene/transformNode.ts";
import { PhysicsBody } from "./physicsBody.ts";
import { PhysicsMotionType, type PhysicsShapeType } from "./physicsKinds.ts";
import { PhysicsShape } from "./physicsShape.ts";

export interface PhysicsAggregateOptions {
	/** In kilograms. 0 makes a static body. */
	mass?: number;
	friction?: number;
	restitution?: number;
	/** The mesh with the triangles of the shape. Default: the node itself. */
	mesh?: Mesh;
	/** For a box: width, height and depth, instead of those of the node. */
	size?: Vector3;
}

/** A body with its shape: everything that a node needs to take part in physics. */
export class PhysicsAggregate {
	readonly body: PhysicsBody;

	constructor(node: TransformNode, type: PhysicsShapeType, options: PhysicsAggregateOptions = {}) {
		const { mass = 0, friction, restitution, mesh, size } = options;
		const shape = new PhysicsShape({ type, parameters: { ...(mesh && { mesh }), ...(size && { size }) } }, node.getScene());
		shape.material.friction = friction ?? shape.material.friction;
		shape.material.restitution = restitution ?? shape.material.restitution;
		this.body = new PhysicsBody(node, mass > 0 ? PhysicsMotionType.DYNAMIC : PhysicsMotionType.STATIC);
		this.body.setMassProperties({ mass });
		this.body.shape = shape;
	}

	getClassName(): string {
		return "PhysicsAggregate";
	}

	get transformNode(): TransformNode {
		return this.body.transformNode;
	}

	get shape(): PhysicsShape {
		return this.body.shape!; // set by the constructor and never taken away
	}

	set shape(shape: PhysicsShape) {
		this.body.shape = shape;
	}

	/** Gives another node a body with the same settings. */
	clone(node: TransformNode): PhysicsAggregate {
		const clone = new PhysicsAggregate(node, this.shape.type);
		this.body._copyTo(clone.body);
		node.physicsAggregate = clone;
		return clone;
	}

	dispose(): void {
		this.body.dispose();
	}
}
