import { Matrix } from "../maths/matrix.ts";
import type { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Scene } from "../scene/index.ts";
import type { PhysicsBody } from "./physicsBody.ts";
import { PhysicsConstraintType } from "./physicsKinds.ts";

export interface PhysicsJointOptions {
	type?: PhysicsConstraintType;
	/** The point in world space at which the bodies are connected. */
	pivot: Vector3;
	/** For a hinge, in world space. */
	axis?: Vector3 | undefined;
}

const jointsOfScenes = new WeakMap<Scene, Set<PhysicsJoint>>();

export function getPhysicsJoints(scene: Scene): ReadonlySet<PhysicsJoint> {
	return jointsOfScenes.get(scene) ?? new Set();
}

/** A pivot relative to a body, without scaling. */
export interface JointFrame {
	pivot: Vector3;
	axis: Vector3;
}

const links = Symbol("links");

/**
 * Connects two bodies in their current positions. They no longer collide with each other. The values here are plain data, with
 * which the simulation compares its own.
 */
export class PhysicsJoint {
	readonly type: PhysicsConstraintType;
	/** How far a hinge can rotate from its initial position, in radians, by the right-hand rule about its axis. Null: without limits. */
	limits: { min: number; max: number } | null = null;
	/** Friction torque of a hinge, in newton metres. Only read when the joint is added to the simulation. */
	friction = 0;
	[links]: { parent: PhysicsBody; child: PhysicsBody };
	readonly inParent: JointFrame;
	readonly inChild: JointFrame;
	/** Converts directions from the child to the parent, as they were when the joint was created. */
	readonly rotationToParent: Quaternion;

	constructor(parent: PhysicsBody, child: PhysicsBody, options: PhysicsJointOptions) {
		const { type = PhysicsConstraintType.BALL, pivot, axis = Vector3.Up() } = options;
		this.type = type;
		this[links] = { parent, child };
		this.inParent = toFrame(parent, pivot, axis);
		this.inChild = toFrame(child, pivot, axis);
		this.rotationToParent = parent.transformNode.getAbsoluteRotation().inverse().multiply(child.transformNode.getAbsoluteRotation());
		const scene = parent.transformNode.getScene();
		jointsOfScenes.set(scene, (jointsOfScenes.get(scene) ?? new Set()).add(this));
	}

	get parent(): PhysicsBody {
		return this[links].parent;
	}

	get child(): PhysicsBody {
		return this[links].child;
	}

	dispose(): void {
		jointsOfScenes.get(this.parent.transformNode.getScene())?.delete(this);
	}
}

/** The position and rotation of a body, without the scaling of its node. */
export function getBodyMatrix({ transformNode }: PhysicsBody): Matrix {
	transformNode.computeWorldMatrix(true);
	return Matrix.Compose(Vector3.One(), transformNode.getAbsoluteRotation(), transformNode.getAbsolutePosition());
}

function toFrame(body: PhysicsBody, pivot: Vector3, axis: Vector3): JointFrame {
	const toBody = getBodyMatrix(body).inverse();
	return { pivot: Vector3.TransformPoint(pivot, toBody), axis: Vector3.TransformDirection(axis, toBody).normalize() };
}
