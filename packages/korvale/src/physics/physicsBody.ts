import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Scene } from "../scene/index.ts";
import type { TransformNode } from "../scene/transformNode.ts";
import { PhysicsMotionType } from "./physicsKinds.ts";
import type { PhysicsShape } from "./physicsShape.ts";

export interface PhysicsMassProperties {
	/** In kilograms. */
	mass?: number;
	/** Moments of inertia about each axis, in kilograms × units². */
	inertia?: Vector3;
	centerOfMass?: Vector3;
	inertiaOrientation?: Quaternion;
}

/** The simulation's functions for one of its bodies. Positions, velocities and impulses are in world space and scene units. */
export interface SimulatedBody {
	setTransform(position: Vector3, orientation: Quaternion): void;
	getLinearVelocity(result: Vector3): Vector3;
	setLinearVelocity(velocity: Vector3): void;
	getAngularVelocity(result: Vector3): Vector3;
	setAngularVelocity(velocity: Vector3): void;
	applyImpulse(impulse: Vector3, point?: Vector3): void;
}

/** All bodies of a scene that aren't disposed, even if no node currently has them. */
interface SceneBodies {
	all: Set<PhysicsBody>;
	/** The bodies whose nodes the simulation moves. If there are none, as in the editor, it does nothing. */
	leading: Set<PhysicsBody>;
}

const bodiesOfScenes = new WeakMap<Scene, SceneBodies>();

function getOwnBodies(scene: Scene): SceneBodies {
	let bodies = bodiesOfScenes.get(scene);
	if (!bodies) {
		bodies = { all: new Set(), leading: new Set() };
		bodiesOfScenes.set(scene, bodies);
	}
	return bodies;
}

export const getPhysicsBodies: (scene: Scene) => { [K in keyof SceneBodies]: ReadonlySet<PhysicsBody> } = getOwnBodies;

const links = Symbol("links");

let lastNumber = 0;

/**
 * Makes a node take part in the physics of its scene. The values here are plain data, with which the simulation compares its own.
 * Bodies also exist in scenes without physics.
 */
export class PhysicsBody {
	/** Identifies the body in the simulation. */
	readonly _number = ++lastNumber;
	/** Not enumerable: code that iterates over a body's values must not reach the scene. */
	[links]: { node: TransformNode; shape: PhysicsShape | null; simulated: SimulatedBody | null; isDisposed: boolean };
	private _motionType: PhysicsMotionType;
	private _massProperties: PhysicsMassProperties = {};

	constructor(node: TransformNode, motionType: PhysicsMotionType = PhysicsMotionType.DYNAMIC) {
		this[links] = { node, shape: null, simulated: null, isDisposed: false };
		this._motionType = motionType;
		const { all, leading } = getOwnBodies(node.getScene());
		all.add(this);
		leading.add(this);
		node.physicsBody = this;
	}

	getClassName(): string {
		return "PhysicsBody";
	}

	get transformNode(): TransformNode {
		return this[links].node;
	}

	get shape(): PhysicsShape | null {
		return this[links].shape;
	}

	set shape(shape: PhysicsShape | null) {
		this[links].shape = shape;
	}

	/** The simulation doesn't move the node. */
	get disableSync(): boolean {
		return !getOwnBodies(this[links].node.getScene()).leading.has(this);
	}

	set disableSync(isDisabled: boolean) {
		const { all, leading } = getOwnBodies(this[links].node.getScene());
		isDisabled || !all.has(this) ? leading.delete(this) : leading.add(this);
	}

	getMotionType(): PhysicsMotionType {
		return this._motionType;
	}

	setMotionType(type: PhysicsMotionType): void {
		this._motionType = type;
	}

	getMassProperties(): PhysicsMassProperties {
		return { ...this._massProperties };
	}

	setMassProperties(properties: PhysicsMassProperties): void {
		this._massProperties = { ...properties };
	}

	// ── Moving the body in a running scene ──

	/** Moves body and node immediately, without affecting anything in between. */
	setTransform(position: Vector3, orientation: Quaternion): void {
		const { node } = this[links];
		const parentRotation = node.parent ? Quaternion.FromRotationMatrix(node.parent.getWorldMatrix()) : Quaternion.Identity();
		node.rotationQuaternion = parentRotation.inverse().multiply(orientation);
		node.setAbsolutePosition(position);
		this[links].simulated?.setTransform(position, orientation);
	}

	/** Units per second. */
	getLinearVelocity(result = new Vector3()): Vector3 {
		return this[links].simulated?.getLinearVelocity(result) ?? result.set(0, 0, 0);
	}

	setLinearVelocity(velocity: Vector3): void {
		this._simulate()?.setLinearVelocity(velocity);
	}

	/** Radians per second, about each axis. */
	getAngularVelocity(result = new Vector3()): Vector3 {
		return this[links].simulated?.getAngularVelocity(result) ?? result.set(0, 0, 0);
	}

	setAngularVelocity(velocity: Vector3): void {
		this._simulate()?.setAngularVelocity(velocity);
	}

	/** Applies an impulse in kilograms × units per second, at a point in world space. Without one, the body is pushed but not turned. */
	applyImpulse(impulse: Vector3, point?: Vector3): void {
		this._simulate()?.applyImpulse(impulse, point);
	}

	/** An impulse may be applied before the first frame has added the body to the simulation. */
	private _simulate(): SimulatedBody | null {
		const own = this[links];
		return own.simulated ?? own.node.getScene().getPhysicsEngine()?._simulate(this) ?? null;
	}

	/** Set by the simulation that contains the body. */
	set _simulated(simulated: SimulatedBody | null) {
		this[links].simulated = simulated;
	}

	/** Gives another node a body with the same settings. */
	clone(node: TransformNode): PhysicsBody {
		const clone = new PhysicsBody(node);
		this._copyTo(clone);
		return clone;
	}

	_copyTo(body: PhysicsBody): void {
		body.setMotionType(this._motionType);
		body.setMassProperties(this._massProperties);
		body.shape = this.shape?._cloneFor(this.transformNode) ?? null;
		body.disableSync = this.disableSync;
	}

	isDisposed(): boolean {
		return this[links].isDisposed;
	}

	dispose(): void {
		const { node } = this[links];
		this[links].isDisposed = true;
		const { all, leading } = getOwnBodies(node.getScene());
		all.delete(this);
		leading.delete(this);
		if (node.physicsBody === this) {
			node.physicsBody = null;
		}
	}
}
