import type Jolt from "jolt-physics";
import { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { PhysicsBody } from "../physicsBody.ts";
import type { JointFrame, PhysicsJoint } from "../physicsJoint.ts";
import { PhysicsConstraintType } from "../physicsKinds.ts";
import type { PhysicsLibrary } from "./library.ts";
import { metres } from "./units.ts";

type FindBody = (body: PhysicsBody) => Jolt.Body | undefined;

/** Two bodies that pass through each other. */
type Pair = Pick<PhysicsJoint, "parent" | "child">;

interface Copy {
	constraint: Jolt.Constraint;
	limits: { min: number; max: number } | null;
}

/** How many iterations each step uses for joints: more than for contacts, or a falling character would be pulled apart for a moment. */
const velocitySteps = 20;
const positionSteps = 8;

/** Wider limits would have no effect. */
const halfTurn = Math.PI;

/** The joints of a simulation, synchronized with those of its scene. Connected bodies don't collide with each other. */
export class JointCopies {
	private readonly copies = new Map<PhysicsJoint, Copy>();
	/** Those whose bodies know that they may touch. */
	private filtered = new Set<Pair>();
	private filter: Jolt.GroupFilterTable | null = null;

	constructor(
		private readonly library: PhysicsLibrary,
		private readonly system: Jolt.PhysicsSystem,
	) {}

	/** `passing`: further bodies that don't collide with each other. */
	follow(present: ReadonlySet<PhysicsJoint>, passing: ReadonlySet<Pair>, find: FindBody): void {
		if (present.size === 0 && passing.size === 0 && this.copies.size === 0 && this.filtered.size === 0) {
			return;
		}
		for (const [joint, copy] of this.copies) {
			if (!present.has(joint) || !isSameRange(copy.limits, joint.limits)) {
				this.remove(joint, copy);
			}
		}
		for (const joint of present) {
			const [parent, child] = [find(joint.parent), find(joint.child)];
			// A joint between two static bodies has no effect.
			if (!this.copies.has(joint) && parent && child && (parent.IsDynamic() || child.IsDynamic())) {
				const constraint =
					joint.type === PhysicsConstraintType.HINGE ? this.createHinge(joint, parent, child) : this.createBall(joint, parent, child);
				constraint.AddRef();
				this.system.AddConstraint(constraint);
				this.copies.set(joint, { constraint, limits: joint.limits && { ...joint.limits } });
			}
		}
		const pairs = new Set<Pair>([...present, ...passing]);
		const isHeld = ({ parent, child }: Pair) => Boolean(find(parent) && find(child));
		const hasCome = (pair: Pair) => !this.filtered.has(pair) && isHeld(pair);
		if ([...pairs].some(hasCome) || [...this.filtered].some((pair) => !pairs.has(pair))) {
			this.letPass([...pairs].filter(isHeld), find);
		}
	}

	/** The Jolt body is about to be destroyed: its joints are created again with the next one. */
	release(body: PhysicsBody): void {
		for (const [joint, copy] of this.copies) {
			if (joint.parent === body || joint.child === body) {
				this.remove(joint, copy);
			}
		}
		for (const joint of this.filtered) {
			if (joint.parent === body || joint.child === body) {
				this.filtered.delete(joint);
			}
		}
	}

	private remove(joint: PhysicsJoint, { constraint }: Copy): void {
		// What has hung still for a while sleeps, and would stay in the air.
		this.system.GetBodyInterface().ActivateConstraint(constraint as Jolt.TwoBodyConstraint); // all are made for two bodies
		this.system.RemoveConstraint(constraint);
		constraint.Release();
		this.copies.delete(joint);
	}

	private createBall(joint: PhysicsJoint, parent: Jolt.Body, child: Jolt.Body): Jolt.Constraint {
		const settings = new this.library.PointConstraintSettings();
		settings.mSpace = this.library.EConstraintSpace_WorldSpace;
		this.setJoltPosition(settings.mPoint1, toWorld(joint.inParent, parent).pivot);
		this.setJoltPosition(settings.mPoint2, toWorld(joint.inChild, child).pivot);
		return this.create(settings, parent, child);
	}

	/** Jolt needs a range around 0, so its 0 is the centre of the range. */
	private createHinge(joint: PhysicsJoint, parent: Jolt.Body, child: Jolt.Body): Jolt.Constraint {
		const { min, max } = joint.limits ?? { min: -halfTurn, max: halfTurn };
		const middle = joint.limits ? (min + max) / 2 : 0;
		const half = Math.min(halfTurn, (max - min) / 2);
		const settings = new this.library.HingeConstraintSettings();
		settings.mSpace = this.library.EConstraintSpace_WorldSpace;
		const [first, second] = [toWorld(joint.inParent, parent), toWorld(joint.inChild, child)];
		const normalInChild = getNormal(joint.inChild.axis);
		// The same direction relative to the parent, as it was when the joint was created.
		const normalInParent = rotateAbout(toParent(joint, normalInChild), joint.inParent.axis, middle);
		this.setJoltPosition(settings.mPoint1, first.pivot);
		this.setJoltPosition(settings.mPoint2, second.pivot);
		setVector(settings.mHingeAxis1, first.axis);
		setVector(settings.mHingeAxis2, second.axis);
		setVector(settings.mNormalAxis1, Vector3.TransformDirection(normalInParent, getMatrix(parent)));
		setVector(settings.mNormalAxis2, Vector3.TransformDirection(normalInChild, getMatrix(child)));
		settings.mLimitsMin = -half;
		settings.mLimitsMax = half;
		settings.mMaxFrictionTorque = joint.friction;
		return this.create(settings, parent, child);
	}

	private create(settings: Jolt.TwoBodyConstraintSettings, parent: Jolt.Body, child: Jolt.Body): Jolt.Constraint {
		settings.mNumVelocityStepsOverride = velocitySteps;
		settings.mNumPositionStepsOverride = positionSteps;
		const constraint = settings.Create(parent, child);
		this.library.destroy(settings);
		return constraint;
	}

	private setJoltPosition(position: Jolt.RVec3, { x, y, z }: Vector3): void {
		position.Set(x, y, z);
	}

	/** Shared by all bodies: those in the table collide unless a joint connects them. */
	private letPass(pairs: readonly Pair[], find: FindBody): void {
		const { library } = this;
		// With those that were connected before: they collide again.
		const bodies = [...new Set([...pairs, ...this.filtered].flatMap(({ parent, child }) => [parent, child]))].filter(find);
		const numbers = new Map(bodies.map((body, index) => [body, index]));
		const filter = new library.GroupFilterTable(Math.max(1, bodies.length));
		filter.AddRef();
		for (const { parent, child } of pairs) {
			filter.DisableCollision(numbers.get(parent)!, numbers.get(child)!);
		}
		for (const [body, number] of numbers) {
			const group = new library.CollisionGroup(filter, 0, number);
			this.system.GetBodyInterface().SetCollisionGroup(find(body)!.GetID(), group); // only held ones come here
			library.destroy(group);
		}
		this.filter?.Release();
		this.filter = filter;
		this.filtered = new Set(pairs);
	}

	dispose(): void {
		this.filter?.Release();
		this.filter = null;
	}
}

const isSameRange = (a: PhysicsJoint["limits"], b: PhysicsJoint["limits"]) => a?.min === b?.min && a?.max === b?.max;

/** In metres. */
function getMatrix(body: Jolt.Body): Matrix {
	const [at, rotation] = [body.GetPosition(), body.GetRotation()];
	return Matrix.Compose(
		Vector3.One(),
		new Quaternion(rotation.GetX(), rotation.GetY(), rotation.GetZ(), rotation.GetW()),
		new Vector3(at.GetX(), at.GetY(), at.GetZ()),
	);
}

function toWorld({ pivot, axis }: JointFrame, body: Jolt.Body): JointFrame {
	const matrix = getMatrix(body);
	return { pivot: Vector3.TransformPoint(pivot.scale(metres), matrix), axis: Vector3.TransformDirection(axis, matrix) };
}

const setVector = (vector: Jolt.Vec3, { x, y, z }: Vector3) => vector.Set(x, y, z);

/** Any direction perpendicular to the axis. */
const getNormal = (axis: Vector3) => axis.cross(Math.abs(axis.x) < 0.9 ? Vector3.Right() : Vector3.Up()).normalize();

const rotateAbout = (direction: Vector3, axis: Vector3, angle: number) =>
	Vector3.TransformDirection(direction, Matrix.FromQuaternion(Quaternion.RotationAxis(axis, angle)));

const toParent = ({ rotationToParent }: PhysicsJoint, direction: Vector3) =>
	Vector3.TransformDirection(direction, Matrix.FromQuaternion(rotationToParent));
