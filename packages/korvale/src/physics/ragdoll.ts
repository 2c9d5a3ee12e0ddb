import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { Bone, Skeleton } from "../meshes/index.ts";
import { WarnOnce } from "../misc/warnOnce.ts";
import type { Scene } from "../scene/index.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { PhysicsAggregate } from "./physicsAggregate.ts";
import { getPhysicsBodies, type PhysicsBody } from "./physicsBody.ts";
import { PhysicsJoint } from "./physicsJoint.ts";
import { PhysicsConstraintType, PhysicsMotionType, PhysicsShapeType } from "./physicsKinds.ts";

/** The bodies for some bones. All values are optional. */
export interface RagdollBodyConfiguration {
	name?: string;
	/** Each of these bones gets a body with these values. */
	bones?: string[];
	/** The size of the box, along the world axes in the rest pose. */
	width?: number;
	height?: number;
	depth?: number;
	/** In kilograms. */
	mass?: number;
	restitution?: number;
	/** The distance from the bone to the centre of its box, along `boneOffsetAxis`, which is an axis of the bone. */
	boxOffset?: number;
	boneOffsetAxis?: Vector3 | null;
	joint?: PhysicsConstraintType;
	/** The axis of a hinge, in world space and the rest pose. */
	rotationAxis?: Vector3 | null;
	/** In degrees. The code that creates the ragdoll applies them to its joints. */
	min?: number;
	max?: number;
}

export interface RagdollPart {
	bone: Bone;
	configuration: RagdollBodyConfiguration;
	aggregate: PhysicsAggregate;
	/** The joint to the body above; null for the topmost body. */
	joint: PhysicsJoint | null;
}

/** The rotation and scale of the character, relative to the one for which the bodies were configured. */
export interface RagdollFrame {
	rotation: Quaternion;
	scale: number;
}

interface Driven extends RagdollPart {
	/** Converts from the space of the bone to that of its body, as they were when the ragdoll was created. */
	toBody: Matrix;
}

const ragdollsOfScenes = new WeakMap<Scene, Set<Ragdoll>>();

export function getRagdolls(scene: Scene): ReadonlySet<Ragdoll> {
	return ragdollsOfScenes.get(scene) ?? new Set();
}

type PassingBodies = Pick<PhysicsJoint, "parent" | "child">;

/** The default length of a box, relative to its bone. */
const thickness = 0.5;
/** Friction torque in newton metres for each kilogram that hangs on a joint. Without friction, limbs never come to rest. */
const stiffness = 0.3;
/** Units per second. Without this initial velocity, a character in perfect balance would remain standing. */
const sway = new Vector3(10, 0, 10);
/** The length of a bone that has none. */
const minSize = 0.01;

/**
 * The bones of a character as connected bodies. At first, the bodies follow the bones, and push other objects. After `fall`, the
 * bones follow the bodies. Create it in the rest pose, in which all joints are at 0.
 */
export class Ragdoll {
	readonly parts: readonly RagdollPart[];
	/** Problems of the configuration, and how they were handled. The code that creates the ragdoll reports them to the user. */
	readonly faults: string[] = [];
	private readonly _driven: readonly Driven[];
	private _isDown = false;
	/** How the joints were in their parents before the fall. Animations move only some of them. */
	private _standing = new Map<Bone, Matrix>();
	/** Bodies of the figure itself, such as the capsule with which it walks, stand amid those of the bones, which they don't touch. */
	_passing: readonly PassingBodies[] = [];
	private readonly _pairs = new WeakMap<PhysicsBody, readonly PassingBodies[]>();
	private readonly _end = () => this.dispose();

	/** `rootNode` is the node in whose space the bones are, `_figure` the one that is the whole character. */
	constructor(
		readonly skeleton: Skeleton,
		readonly rootNode: TransformNode,
		configurations: readonly RagdollBodyConfiguration[],
		private readonly _frame: RagdollFrame = { rotation: Quaternion.Identity(), scale: 1 },
		private readonly _figure: TransformNode = rootNode,
	) {
		rootNode.computeWorldMatrix(true);
		skeleton.computeAbsoluteMatrices(true);
		const made = new Map<Bone, Driven>();
		for (const configuration of configurations) {
			for (const name of configuration.bones ?? []) {
				const bone = skeleton.bones.find((bone) => bone.name === name);
				if (bone && !made.has(bone)) {
					made.set(bone, this._createBody(bone, configuration));
				} else {
					this.addFault(configuration, bone ? `the bone "${name}" has a body already` : `there is no bone "${name}"`);
				}
			}
		}
		this.parts = [...made.values()];
		// A bone's transform needs that of the bone above it.
		this._driven = [...made.values()].sort((a, b) => countAncestors(a.bone) - countAncestors(b.bone));
		for (const part of made.values()) {
			part.joint = this._createJoint(part, made);
		}
		const [first] = this._driven;
		for (let above = first?.bone.getParent(); above; above = above.getParent()) {
			if (above.children.length > 1) {
				this.addFault(first!.configuration, `the bone "${above.name}" above it has no body, and is moved along`);
				break;
			}
		}
		rootNode.onDisposeObservable.addOnce(this._end);
		const scene = skeleton.getScene();
		ragdollsOfScenes.set(scene, (ragdollsOfScenes.get(scene) ?? new Set()).add(this));
	}

	getClassName(): string {
		return "Ragdoll";
	}

	/** The body of a bone, by its index among the bones that have one. */
	getAggregate(index: number): PhysicsAggregate | undefined {
		return this.parts[index]?.aggregate;
	}

	get isFalling(): boolean {
		return this._isDown;
	}

	/** From now on, the bodies move the bones. They start in the current pose, and with the current velocity of the character. */
	fall(): void {
		if (this._isDown) {
			return;
		}
		this._standing = new Map(this.skeleton.bones.map((bone) => [bone, bone.getLocalMatrix().clone()]));
		this._setMotion(true);
		const scene = this.skeleton.getScene();
		const own = [...getRagdolls(scene)].flatMap(({ parts }) => parts);
		if (getPhysicsBodies(scene).all.size <= own.length) {
			WarnOnce(
				'Nothing will stop the fall of a ragdoll: no mesh of the scene has physics. Enable it for the ground, with the motion type "Static".',
			);
		}
		for (const { aggregate } of this.parts) {
			aggregate.body.setLinearVelocity(aggregate.body.getLinearVelocity().add(sway));
		}
	}

	/** From now on, animations move the bones again. */
	rise(): void {
		this._setMotion(false);
		for (const [bone, matrix] of this._standing) {
			bone.applyLocalMatrix(matrix);
		}
		this._standing.clear();
	}

	private _setMotion(isDown: boolean): void {
		this._isDown = isDown;
		for (const { aggregate } of this.parts) {
			aggregate.body.setMotionType(isDown ? PhysicsMotionType.DYNAMIC : PhysicsMotionType.ANIMATED);
		}
	}

	// ── Creation ──

	addFault({ name, bones = [] }: RagdollBodyConfiguration, what: string): void {
		this.faults.push(`The ragdoll's entry "${name ?? bones.join(", ")}": ${what}.`);
	}

	private _getBoneMatrix(bone: Bone): Matrix {
		return bone.getAbsoluteMatrix().multiply(this.rootNode.getWorldMatrix());
	}

	private _createBody(bone: Bone, configuration: RagdollBodyConfiguration): Driven {
		const { boxOffset = 0, boneOffsetAxis, restitution } = configuration;
		const getBonePosition = this._getBoneMatrix(bone);
		const offset = boneOffsetAxis
			? Vector3.TransformDirection(boneOffsetAxis, getBonePosition)
					.normalize()
					.scale(boxOffset * this._frame.scale)
			: null;
		const node = new TransformNode(`${bone.name} body`, this.skeleton.getScene());
		node.doNotSerialize = true;
		node.reservedDataStore = { hidden: true };
		node.position = getBonePosition.getTranslation().add(offset ?? Vector3.Zero());
		node.rotationQuaternion = this._frame.rotation.clone();
		const { mass = 1 } = configuration;
		if (!(mass > 0)) {
			this.addFault(configuration, "a body without mass can't fall, so it gets 1 kg");
		}
		const aggregate = new PhysicsAggregate(node, PhysicsShapeType.BOX, {
			mass: mass > 0 ? mass : 1,
			size: this._getSize(bone, configuration),
			...(restitution !== undefined && { restitution }),
		});
		aggregate.body.setMotionType(PhysicsMotionType.ANIMATED);
		return { bone, configuration, aggregate, joint: null, toBody: getBonePosition.multiply(node.computeWorldMatrix(true).inverse()) };
	}

	private _getSize(bone: Bone, configuration: RagdollBodyConfiguration): Vector3 {
		const getBonePosition = (bone: Bone) => this._getBoneMatrix(bone).getTranslation();
		const ends = bone.children.map(getBonePosition);
		const parent = bone.getParent();
		const lengths = (ends.length > 0 || !parent ? ends : [getBonePosition(parent)]).map((end) =>
			Vector3.Distance(end, getBonePosition(bone)),
		);
		const usual = Math.max(minSize, ...lengths) * thickness;
		const { width, height, depth } = configuration;
		const isWrong = (size: number | undefined) => size !== undefined && !(size > 0);
		if ([width, height, depth].some(isWrong)) {
			this.addFault(configuration, "a box needs sizes above 0, so the bone's sizes are used");
		}
		const [x, y, z] = [width, height, depth].map((size) => (size !== undefined && size > 0 ? size * this._frame.scale : usual));
		return new Vector3(x, y, z);
	}

	private _createJoint({ bone, configuration, aggregate }: Driven, made: ReadonlyMap<Bone, Driven>): PhysicsJoint | null {
		let above = bone.getParent();
		while (above && !made.has(above)) {
			above = above.getParent();
		}
		const parent = above && made.get(above);
		if (!parent) {
			return null;
		}
		const { rotationAxis, joint: type = rotationAxis ? PhysicsConstraintType.HINGE : PhysicsConstraintType.BALL } = configuration;
		const joint = new PhysicsJoint(parent.aggregate.body, aggregate.body, {
			type,
			pivot: this._getBoneMatrix(bone).getTranslation(),
			axis: rotationAxis ? Vector3.TransformDirection(rotationAxis, Matrix.FromQuaternion(this._frame.rotation)) : undefined,
		});
		joint.friction = (aggregate.body.getMassProperties().mass ?? 1) * stiffness;
		return joint;
	}

	// ── While the scene runs ──

	/** Before the physics step: the bodies of a standing character follow its bones. */
	_carryBodies(): void {
		const isOfFigure = ({ transformNode: node }: PhysicsBody) => node === this._figure || node.isDescendantOf(this._figure);
		this._passing = [...getPhysicsBodies(this.skeleton.getScene()).all].filter(isOfFigure).flatMap((body) => this._pairWithParts(body));
		const isEnabled = this.rootNode.isEnabled();
		for (const { aggregate } of this._driven) {
			aggregate.transformNode.setEnabled(isEnabled);
		}
		if (this._isDown) {
			return;
		}
		for (const { bone, aggregate, toBody } of this._driven) {
			const node = aggregate.transformNode;
			toBody.inverse().multiply(this._getBoneMatrix(bone)).decompose(undefined, node.rotationQuaternion!, node.position); // set when it was made
		}
	}

	private _pairWithParts(body: PhysicsBody): readonly PassingBodies[] {
		const pairs = this._pairs.get(body) ?? this.parts.map(({ aggregate }) => ({ parent: body, child: aggregate.body }));
		this._pairs.set(body, pairs);
		return pairs;
	}

	/** After the physics step: the bones of a fallen character follow its bodies. */
	_carryBones(): void {
		if (!this._isDown) {
			return;
		}
		const toSkeleton = this.rootNode.getWorldMatrix().inverse();
		for (const { bone, aggregate, toBody } of this._driven) {
			const parent = bone.getParent();
			// The topmost bone has exactly the position of its body.
			const inBody = parent ? toBody : toBody.clone().setTranslation(Vector3.Zero());
			const inSkeleton = inBody.multiply(aggregate.transformNode.computeWorldMatrix(true)).multiply(toSkeleton);
			if (parent && bone === this._driven[0]!.bone) {
				dragRoot(bone, inSkeleton);
			} else {
				bone.applyLocalMatrix(parent ? inSkeleton.multiply(parent.getAbsoluteMatrix().inverse()) : inSkeleton);
			}
		}
	}

	dispose(): void {
		this.rootNode.onDisposeObservable.remove(this._end);
		ragdollsOfScenes.get(this.skeleton.getScene())?.delete(this);
		for (const { aggregate, joint } of this.parts) {
			joint?.dispose();
			aggregate.dispose();
			aggregate.transformNode.dispose();
		}
	}
}

/** Sets a bone's transform by moving the topmost bone above it, so that those in between move with it. */
function dragRoot(bone: Bone, inSkeleton: Matrix): void {
	let root = bone;
	for (let parent = root.getParent(); parent; parent = parent.getParent()) {
		root = parent;
	}
	root.applyLocalMatrix(root.getAbsoluteMatrix().multiply(bone.getAbsoluteMatrix().inverse()).multiply(inSkeleton));
}

function countAncestors(bone: Bone): number {
	const parent = bone.getParent();
	return parent ? countAncestors(parent) + 1 : 0;
}
