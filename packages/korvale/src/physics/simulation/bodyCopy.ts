import type Jolt from "jolt-physics";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { AbstractMesh, Geometry } from "../../meshes/index.ts";
import type { Node } from "../../scene/index.ts";
import type { TransformNode } from "../../scene/transformNode.ts";
import type { PhysicsBody, PhysicsMassProperties, SimulatedBody } from "../physicsBody.ts";
import { PhysicsMotionType, PhysicsShapeType } from "../physicsKinds.ts";
import type { PhysicsMaterial, PhysicsShape } from "../physicsShape.ts";
import { layers } from "./layers.ts";
import { getShapeFrame } from "./measure.ts";
import { createShape } from "./shapes.ts";
import type { Simulation } from "./simulation.ts";
import { metres, units } from "./units.ts";

/**
 * Units per second. What an animation suddenly moves as fast has begun anew, such as a lift that is back at its start: its passengers
 * aren't shot away.
 */
const leapSpeed = 5000;

/** For what rolls. Jolt knows no friction that slows it down, so a ball would go on for minutes. */
const rollingDamping = 0.3;
const round: readonly PhysicsShapeType[] = [PhysicsShapeType.SPHERE, PhysicsShapeType.CAPSULE, PhysicsShapeType.CYLINDER];

const unscaled = Vector3.One();

/** The world rotation of a node, without the skew of scaled parents. */
function getWorldRotation(node: TransformNode, parentRotation: Quaternion | null): Quaternion {
	const own = node.rotationQuaternion ?? node.rotation.toQuaternion();
	return parentRotation ? parentRotation.multiply(own) : own;
}

/** The values that were last read from a node or written to it. If they differ now, other code has moved it. */
class SeenTransform {
	private readonly values = new Float64Array(7);

	differs({ position, rotationQuaternion, rotation }: TransformNode): boolean {
		const { values } = this;
		const localRotation = rotationQuaternion ?? rotation;
		return (
			values[0] !== position.x ||
			values[1] !== position.y ||
			values[2] !== position.z ||
			values[3] !== localRotation.x ||
			values[4] !== localRotation.y ||
			values[5] !== localRotation.z ||
			values[6] !== (rotationQuaternion?.w ?? 2)
		);
	}

	remember({ position, rotationQuaternion, rotation }: TransformNode): void {
		const { values } = this;
		const localRotation = rotationQuaternion ?? rotation;
		values[0] = position.x;
		values[1] = position.y;
		values[2] = position.z;
		values[3] = localRotation.x;
		values[4] = localRotation.y;
		values[5] = localRotation.z;
		values[6] = rotationQuaternion?.w ?? 2;
	}
}

/** A Jolt body that is synchronized with a body of the scene and its node. */
export class BodyCopy implements SimulatedBody {
	private live!: Jolt.Body;
	private id!: Jolt.BodyID;
	private motion!: PhysicsMotionType;
	private readonly node: TransformNode;
	private readonly seenTransform = new SeenTransform();
	private parent: Node | null = null;
	private parentVersion = -1;
	// The values from which the Jolt body was created.
	private shape: PhysicsShape | null = null;
	private geometry: Geometry | null = null;
	private geometryVersion = -1;
	private readonly scaling = new Vector3();
	private readonly parentScaling = new Vector3();
	private mass: PhysicsMassProperties | null = null;
	/** Where an animation had it in the last step, and how fast. */
	private readonly carried = new Vector3();
	private carriedSpeed = Number.POSITIVE_INFINITY;
	/** Its node is switched off: nothing may meet an unseen body. It keeps its velocity until it returns. */
	private isOut = false;

	constructor(
		private readonly simulation: Simulation,
		private readonly body: PhysicsBody,
	) {
		this.node = body.transformNode;
		this.build();
		body._simulated = this;
	}

	/** A body without mass can't be pushed. One that an animation moves doesn't fall meanwhile. */
	private getMotion(): PhysicsMotionType {
		const type = this.body.getMotionType();
		if (type === PhysicsMotionType.DYNAMIC && this.simulation.animated.has(this.node)) {
			return PhysicsMotionType.ANIMATED;
		}
		const { mass } = this.body.getMassProperties();
		return type === PhysicsMotionType.DYNAMIC && mass !== undefined && !(mass > 0) ? PhysicsMotionType.STATIC : type;
	}

	/** The Jolt body, while it is in Jolt's world. It is replaced whenever it has to be created again. */
	get held(): Jolt.Body | undefined {
		return this.isOut ? undefined : this.live;
	}

	/** How many nodes are above its own. */
	get depth(): number {
		let depth = 0;
		for (let { parent } = this.node; parent; parent = parent.parent) {
			depth++;
		}
		return depth;
	}

	private build(): void {
		const { simulation, body, node } = this;
		const { library, bodies, plugin } = simulation;
		this.motion = this.getMotion();
		this.shape = body.shape;
		this.rememberForm();

		const world = node.getWorldMatrix();
		const worldRotation = this.getRotation();
		const isMoving = this.motion === PhysicsMotionType.DYNAMIC;
		let shape = this.createShape();
		this.mass = body.getMassProperties();
		const { mass, inertia, centerOfMass, inertiaOrientation } = this.mass;
		if (centerOfMass && isMoving) {
			shape = this.offsetCenter(shape, centerOfMass);
		}

		const at = simulation.toJoltPosition(world.getTranslation());
		const settings = new library.BodyCreationSettings(
			shape,
			at,
			simulation.toJoltQuat(worldRotation),
			this.getLibraryMotion(),
			this.motion === PhysicsMotionType.STATIC ? layers.still : layers.moving,
		);
		settings.mUserData = body._number;
		settings.mLinearDamping = 0;
		if (round.includes(body.shape!.type)) {
			settings.mAngularDamping = rollingDamping;
		}
		settings.mMaxLinearVelocity = plugin.maxLinearVelocity * metres;
		settings.mMaxAngularVelocity = plugin.maxAngularVelocity;
		// Fast bodies would otherwise pass through thin ground between two steps.
		settings.mMotionQuality = library.EMotionQuality_LinearCast;
		settings.mEnhancedInternalEdgeRemoval = true;
		if (isMoving && mass !== undefined) {
			settings.mOverrideMassProperties = library.EOverrideMassProperties_CalculateInertia;
			settings.mMassPropertiesOverride.mMass = mass;
		}
		this.live = bodies.CreateBody(settings);
		library.destroy(settings);
		shape.Release();
		this.id = this.live.GetID();
		if (isMoving && inertia) {
			const own = simulation.toVector(inertia, metres * metres);
			own.Set(...([own.GetX(), own.GetY(), own.GetZ()].map((value) => (value > 0 ? 1 / value : 0)) as [number, number, number]));
			this.live.GetMotionProperties().SetInverseInertia(own, simulation.toJoltQuat(inertiaOrientation ?? Quaternion.Identity()));
		}
		this.applyMaterial();
		this.isOut = !node.isEnabled();
		if (!this.isOut) {
			bodies.AddBody(this.id, library.EActivation_Activate);
		}
		this.seenTransform.remember(node);
		this.parent = node.parent;
		this.parentVersion = this.readParentVersion();
	}

	private getRotation(): Quaternion {
		return getWorldRotation(this.node, this.simulation.getFrame(this.node.parent)?.rotation ?? null);
	}

	private createShape(): Jolt.Shape {
		const frame = getShapeFrame(this.node.getWorldMatrix(), this.getRotation());
		const isMoving = this.motion === PhysicsMotionType.DYNAMIC;
		const shape = this.body.shape!; // bodies without one aren't in the simulation
		const make = () => createShape(this.simulation.library, shape, this.node, frame, isMoving);
		const source = (shape.parameters.mesh ?? this.node) as Partial<AbstractMesh>; // other nodes have no geometry
		const { geometry } = source;
		if (shape.type !== PhysicsShapeType.MESH || isMoving || !geometry) {
			return make();
		}
		// Turned copies differ in the last digits.
		const size = Array.from(frame.m).reduce((largest, value) => Math.max(largest, Math.abs(value)), 0);
		const form = Array.from(frame.m, (value) => Math.round((value / size) * 1e6));
		const faces = [source.hasReversedFaces, source.material?.backFaceCulling];
		const key = [geometry.uniqueId, geometry.version, ...faces, size.toPrecision(6), ...form].join();
		return this.simulation.shareShape(key, make);
	}

	private offsetCenter(shape: Jolt.Shape, wanted: Vector3): Jolt.Shape {
		const { library } = this.simulation;
		const center = shape.GetCenterOfMass();
		const offset = new library.Vec3(
			wanted.x * metres - center.GetX(),
			wanted.y * metres - center.GetY(),
			wanted.z * metres - center.GetZ(),
		);
		const moved = new library.OffsetCenterOfMassShape(shape, offset);
		moved.AddRef();
		shape.Release();
		library.destroy(offset);
		return moved;
	}

	private getLibraryMotion(): Jolt.EMotionType {
		const { library } = this.simulation;
		if (this.motion === PhysicsMotionType.DYNAMIC) {
			return library.EMotionType_Dynamic;
		}
		return this.motion === PhysicsMotionType.ANIMATED ? library.EMotionType_Kinematic : library.EMotionType_Static;
	}

	private rememberForm(): void {
		const { node, shape } = this;
		this.geometry = (shape?.parameters.mesh ?? (node as { geometry?: Geometry | null })).geometry ?? null;
		this.geometryVersion = this.geometry?.version ?? -1;
		this.scaling.copyFrom(node.scaling);
		this.parentScaling.copyFrom(this.getParentScaling());
	}

	private getParentScaling(): Vector3 {
		return this.simulation.getFrame(this.node.parent)?.scaling ?? unscaled;
	}

	private isOutdated(): boolean {
		const { body, node, shape } = this;
		const geometry = (shape?.parameters.mesh ?? (node as { geometry?: Geometry | null })).geometry ?? null;
		return (
			body.shape !== shape ||
			this.getMotion() !== this.motion ||
			geometry !== this.geometry ||
			(geometry?.version ?? -1) !== this.geometryVersion ||
			!isSameMass(this.mass, body.getMassProperties())
		);
	}

	private applyMaterial(): void {
		const { friction = 0.5, staticFriction = 0, restitution = 0 }: PhysicsMaterial = this.shape?.material ?? {};
		const hold = Math.max(friction, staticFriction);
		if (this.live.GetFriction() !== Math.fround(hold)) {
			this.live.SetFriction(hold);
		}
		if (this.live.GetRestitution() !== Math.fround(restitution)) {
			this.live.SetRestitution(restitution);
		}
	}

	// ── Each step ──

	/** Creates the Jolt body again if its configuration has changed. It keeps its velocity. */
	private renew(): boolean {
		const isResized = !this.node.scaling.equals(this.scaling) || !isAlike(this.getParentScaling(), this.parentScaling);
		const isDynamic = this.motion === PhysicsMotionType.DYNAMIC;
		if (!this.isOutdated() && !(isResized && isDynamic)) {
			if (isResized) {
				this.resize();
			}
			return false;
		}
		const speed = this.getLinearVelocity(new Vector3());
		const spin = this.getAngularVelocity(new Vector3());
		this.leave();
		this.build();
		if (this.motion === PhysicsMotionType.DYNAMIC) {
			this.setLinearVelocity(speed);
			this.setAngularVelocity(spin);
		}
		return true;
	}

	/** What grows while it is moved stays the same body: a new one would carry nobody. */
	private resize(): void {
		const { bodies, library } = this.simulation;
		this.simulation.wakeAround(this.live);
		this.rememberForm();
		const shape = this.createShape();
		bodies.SetShape(this.id, shape, false, library.EActivation_Activate);
		shape.Release();
	}

	/** Applies everything that scripts and animations have changed since the last step. */
	follow(seconds: number): void {
		if (this.isOut === this.node.isEnabled()) {
			this.isOut ? this.putBack() : this.takeOut();
		}
		if (this.isOut || this.renew()) {
			return;
		}
		this.applyMaterial();
		const { node } = this;
		const parentVersion = this.readParentVersion();
		const hasMoved = this.seenTransform.differs(node);
		const parentMoved = node.parent !== this.parent || parentVersion !== this.parentVersion;
		if (this.motion === PhysicsMotionType.ANIMATED) {
			this.carry(seconds);
		} else if (hasMoved || (parentMoved && this.motion === PhysicsMotionType.STATIC)) {
			this.setTransform(node.getAbsolutePosition(), this.getRotation());
		} else if (parentMoved) {
			// A falling body doesn't move with its parent.
			this.moveNode();
		}
		this.seenTransform.remember(node);
		this.parent = node.parent;
		this.parentVersion = parentVersion;
	}

	private readParentVersion(): number {
		const { parent } = this.node;
		return parent ? parent.getWorldMatrix() && parent.worldVersion : 0;
	}

	private takeOut(): void {
		const { bodies, joints } = this.simulation;
		const [speed, spin] = [this.getLinearVelocity(new Vector3()), this.getAngularVelocity(new Vector3())];
		this.simulation.wakeAround(this.live);
		joints.release(this.body);
		bodies.RemoveBody(this.id);
		this.isOut = true;
		this.setLinearVelocity(speed);
		this.setAngularVelocity(spin);
	}

	private putBack(): void {
		const { node, simulation } = this;
		this.setTransform(node.getAbsolutePosition(), this.getRotation());
		simulation.bodies.AddBody(this.id, simulation.library.EActivation_Activate);
		this.isOut = false;
	}

	/** Moved by an animation: bodies on it or in its way are moved, too. */
	private carry(seconds: number): void {
		const { node, simulation } = this;
		const worldRotation = this.getRotation();
		const position = node.getAbsolutePosition();
		const speed = seconds > 0 ? Vector3.Distance(position, this.carried) / seconds : 0;
		const isLeap = speed > leapSpeed && speed > 10 * this.carriedSpeed;
		this.carried.copyFrom(position);
		this.carriedSpeed = isLeap ? this.carriedSpeed : speed;
		if (isLeap) {
			this.setTransform(position, worldRotation);
			this.setLinearVelocity(Vector3.Zero());
		} else if (seconds > 0) {
			// Uses the list of bodies, because that also wakes those that are asleep.
			simulation.bodies.MoveKinematic(this.id, simulation.toJoltPosition(position), simulation.toJoltQuat(worldRotation), seconds);
		}
	}

	/** Its node goes where it is. */
	get isLed(): boolean {
		return this.motion === PhysicsMotionType.DYNAMIC && !this.body.disableSync && !this.isOut;
	}

	/** After a step, moves the node to its body. */
	lead(): void {
		// One that rests in the world moves in a parent that doesn't.
		if (this.live.IsActive() || this.readParentVersion() !== this.parentVersion) {
			if (Number.isNaN(this.live.GetPosition().GetX())) {
				// Tiny bodies whose joints were pulled far apart have no valid position any more. They return to their last valid
				// one.
				this.leave();
				this.build();
				return;
			}
			this.moveNode();
			this.seenTransform.remember(this.node);
		}
	}

	private moveNode(): void {
		const { node, live } = this;
		const frame = this.simulation.getFrame(node.parent);
		const worldRotation = live.GetRotation();
		node.rotationQuaternion ??= new Quaternion();
		node.rotationQuaternion.set(worldRotation.GetX(), worldRotation.GetY(), worldRotation.GetZ(), worldRotation.GetW());
		if (frame) {
			node.rotationQuaternion.copyFrom(frame.inverseRotation.multiply(node.rotationQuaternion));
		}
		const at = live.GetPosition();
		if (node.hasPreTransform) {
			node.setAbsolutePosition(new Vector3(at.GetX() * units, at.GetY() * units, at.GetZ() * units));
			return;
		}
		node.position.set(at.GetX() * units, at.GetY() * units, at.GetZ() * units);
		if (frame) {
			Vector3.TransformPoint(node.position, frame.inverse, node.position);
		}
	}

	// ── For scripts, which may push a body right after creating it ──

	setTransform(position: Vector3, orientation: Quaternion): void {
		const { bodies, library } = this.simulation;
		this.simulation.wakeAround(this.live);
		const at = this.simulation.toJoltPosition(position);
		const activation = this.isOut ? library.EActivation_DontActivate : library.EActivation_Activate;
		bodies.SetPositionAndRotation(this.id, at, this.simulation.toJoltQuat(orientation), activation);
		this.simulation.wakeAround(this.live);
		this.seenTransform.remember(this.node);
	}

	getLinearVelocity(result: Vector3): Vector3 {
		const speed = this.live.GetLinearVelocity();
		return result.set(speed.GetX() * units, speed.GetY() * units, speed.GetZ() * units);
	}

	setLinearVelocity(velocity: Vector3): void {
		if (!this.isOut) {
			this.renew();
			this.simulation.bodies.SetLinearVelocity(this.id, this.simulation.toVector(velocity, metres));
		} else if (!this.live.IsStatic()) {
			this.live.SetLinearVelocity(this.simulation.toVector(velocity, metres));
		}
	}

	getAngularVelocity(result: Vector3): Vector3 {
		const spin = this.live.GetAngularVelocity();
		return result.set(spin.GetX(), spin.GetY(), spin.GetZ());
	}

	setAngularVelocity(velocity: Vector3): void {
		if (!this.isOut) {
			this.renew();
			this.simulation.bodies.SetAngularVelocity(this.id, this.simulation.toVector(velocity, 1));
		} else if (!this.live.IsStatic()) {
			this.live.SetAngularVelocity(this.simulation.toVector(velocity, 1));
		}
	}

	applyImpulse(impulse: Vector3, point?: Vector3): void {
		if (!this.isOut) {
			this.renew();
		}
		if (this.motion === PhysicsMotionType.DYNAMIC) {
			const vector = this.simulation.toVector(impulse, metres);
			const at = point ? this.simulation.toJoltPosition(point) : this.live.GetCenterOfMassPosition();
			this.isOut ? this.live.AddImpulse(vector, at) : this.simulation.bodies.AddImpulse(this.id, vector, at);
		}
	}

	wake(): void {
		if (this.motion === PhysicsMotionType.DYNAMIC && !this.isOut) {
			this.simulation.bodies.ActivateBody(this.id);
		}
	}

	private leave(): void {
		const { bodies, joints } = this.simulation;
		this.simulation.wakeAround(this.live);
		joints.release(this.body);
		if (!this.isOut) {
			bodies.RemoveBody(this.id);
		}
		bodies.DestroyBody(this.id);
	}

	dispose(): void {
		this.leave();
		this.body._simulated = null;
	}
}

/** While a parent rotates, the computed scaling differs in the last digits. */
const isAlike = (a: Vector3, b: Vector3) => Vector3.Distance(a, b) <= 1e-3 * b.length();

function isSameMass(a: PhysicsMassProperties | null, b: PhysicsMassProperties): boolean {
	return (
		a !== null &&
		a.mass === b.mass &&
		a.inertia === b.inertia &&
		a.centerOfMass === b.centerOfMass &&
		a.inertiaOrientation === b.inertiaOrientation
	);
}
