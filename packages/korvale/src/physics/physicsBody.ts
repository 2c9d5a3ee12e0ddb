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

/** What the simulation does for a body that it holds. Positions, velocities and impulses are those of the world, in its units. */
export interface SimulatedBody {
	setTransform(position: Vector3, orientation: Quaternion): void;
	getLinearVelocity(result: Vector3): Vector3;
	setLinearVelocity(velocity: Vector3): void;
	getAngularVelocity(result: Vector3): Vector3;
	setAngularVelocity(velocity: Vector3): void;
	applyImpulse(impulse: Vector3, point: Vector3): void;
}

/** Bodies that were made for a scene and not disposed, whether or not their nodes hold them at present. */
interface SceneBodies {
	all: Set<PhysicsBody>;
	/** Those that the simulation moves their nodes by. None: it has nothing to do, as under an editor. */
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
 * The part that a node plays in its scene's physics. It holds plain values, which the simulation compares with those it
 * goes by; a scene without physics has bodies all the same.
 */
export class PhysicsBody {
	/** By which the simulation knows it. */
	readonly _number = ++lastNumber;
	/** Off the enumerable fields: whoever walks a body's values must not get lost in the scene. */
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

	/** The simulation never moves the node. */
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

	// ── Moving it while the scene runs ──

	/** Put there at once, its node with it, without a push to what lies in between. */
	setTransform(position: Vector3, orientation: Quaternion): void {
		const { node } = this[links];
		const parentRotation = node.parent ? Quaternion.FromRotationMatrix(node.parent.getWorldMatrix()) : Quaternion.Identity();
		node.rotationQuaternion = parentRotation.inverse().multiply(orientation);
		node.setAbsolutePosition(position);
		this[links].simulated?.setTransform(position, orientation);
	}

	/** Units a second. */
	getLinearVelocity(result = new Vector3()): Vector3 {
		return this[links].simulated?.getLinearVelocity(result) ?? result.set(0, 0, 0);
	}

	setLinearVelocity(velocity: Vector3): void {
		this._simulate()?.setLinearVelocity(velocity);
	}

	/** Radians a second, about each axis. */
	getAngularVelocity(result = new Vector3()): Vector3 {
		return this[links].simulated?.getAngularVelocity(result) ?? result.set(0, 0, 0);
	}

	setAngularVelocity(velocity: Vector3): void {
		this._simulate()?.setAngularVelocity(velocity);
	}

	/** A push at a point of the world, in kilograms × units a second. */
	applyImpulse(impulse: Vector3, point: Vector3 = this[links].node.getAbsolutePosition()): void {
		this._simulate()?.applyImpulse(impulse, point);
	}

	/** A body may be pushed before the first frame has brought it into the simulation. */
	private _simulate(): SimulatedBody | null {
		const own = this[links];
		return own.simulated ?? own.node.getScene().getPhysicsEngine()?._simulate(this) ?? null;
	}

	/** Set by the simulation that holds the body. */
	set _simulated(simulated: SimulatedBody | null) {
		this[links].simulated = simulated;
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
