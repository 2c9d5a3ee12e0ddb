import { Matrix } from "../maths/matrix.ts";
import type { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Scene } from "../scene/index.ts";
import type { PhysicsBody } from "./physicsBody.ts";
import { PhysicsConstraintType } from "./physicsKinds.ts";

export interface PhysicsJointOptions {
	type?: PhysicsConstraintType;
	/** The point of the world at which the bodies hang together. */
	pivot: Vector3;
	/** Of a hinge, in the world. */
	axis?: Vector3 | undefined;
}

const jointsOfScenes = new WeakMap<Scene, Set<PhysicsJoint>>();

export function getPhysicsJoints(scene: Scene): ReadonlySet<PhysicsJoint> {
	return jointsOfScenes.get(scene) ?? new Set();
}

/** A pivot in the frame of a body, which has no scale. */
export interface JointFrame {
	pivot: Vector3;
	axis: Vector3;
}

const links = Symbol("links");

/**
 * Holds two bodies together as they are now, and lets them pass through each other. It holds plain values, which the simulation
 * compares with those it goes by.
 */
export class PhysicsJoint {
	readonly type: PhysicsConstraintType;
	/** How far a hinge rotates from where it was made, in radians, by the right-hand rule about its axis. Null: all around. */
	limits: { min: number; max: number } | null = null;
	/** Friction torque of a hinge, in newton metres. Counts from when the simulation takes the joint. */
	friction = 0;
	[links]: { parent: PhysicsBody; child: PhysicsBody };
	readonly inParent: JointFrame;
	readonly inChild: JointFrame;
	/** From the directions of the child to those of the parent, as they were when the joint was made. */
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

/** Where a body is, without the scale of its node. */
export function getBodyMatrix({ transformNode }: PhysicsBody): Matrix {
	transformNode.computeWorldMatrix(true);
	return Matrix.Compose(Vector3.One(), transformNode.getAbsoluteRotation(), transformNode.getAbsolutePosition());
}

function toFrame(body: PhysicsBody, pivot: Vector3, axis: Vector3): JointFrame {
	const toBody = getBodyMatrix(body).inverse();
	return { pivot: Vector3.TransformPoint(pivot, toBody), axis: Vector3.TransformDirection(axis, toBody).normalize() };
}
