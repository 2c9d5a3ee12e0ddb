import type Jolt from "jolt-physics";
import type { Matrix } from "../../maths/matrix.ts";
import { Quaternion } from "../../maths/quaternion.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { Node } from "../../scene/index.ts";
import type { PhysicsBody, SimulatedBody } from "../physicsBody.ts";
import type { PhysicsPlugin } from "../physicsEngine.ts";
import type { PhysicsJoint } from "../physicsJoint.ts";
import { BodyCopy } from "./bodyCopy.ts";
import { CombineRules } from "./combineRules.ts";
import { JointCopies } from "./joints.ts";
import { layers } from "./layers.ts";
import type { PhysicsLibrary } from "./library.ts";
import { maxFrameTime, metres } from "./units.ts";

/** In seconds: a little more than a frame at 60 Hz, as some of them are late. Two steps for these would take twice as long. */
const maxStep = 0.018;
const maxSteps = Math.round(maxFrameTime / 1000 / maxStep);
/** In metres: the distance up to which bodies count as touching. */
const contactDistance = 0.05;

/** The space of a parent, for children that are moved by bodies. */
interface ParentFrame {
	version: number;
	inverse: Matrix;
	rotation: Quaternion;
	inverseRotation: Quaternion;
	scaling: Vector3;
}

/** Jolt's world for one scene. Jolt doesn't free memory by itself, so `dispose` destroys everything that is created here. */
export class Simulation {
	readonly bodies: Jolt.BodyInterface;
	private readonly world: Jolt.JoltInterface;
	readonly joints: JointCopies;
	private readonly copies = new Map<PhysicsBody, BodyCopy>();
	private readonly rules: CombineRules;
	private readonly frames = new WeakMap<Node, ParentFrame>();
	// Reused for calls, which copy their arguments.
	private readonly vector: Jolt.Vec3;
	private readonly position: Jolt.RVec3;
	private readonly rotation: Jolt.Quat;
	private readonly everyTree: Jolt.BroadPhaseLayerFilter;
	private readonly everyLayer: Jolt.ObjectLayerFilter;
	private gravity: Vector3 | null = null;
	/** A thousand pasted trees come with one step: their triangles are sorted once, and not for each. */
	private readonly shapes = new Map<string, Jolt.Shape>();
	/** Nodes whose position is written by an animation. */
	animated: ReadonlySet<object> = new Set();

	constructor(
		readonly library: PhysicsLibrary,
		readonly plugin: PhysicsPlugin,
	) {
		this.world = createWorld(library);
		this.bodies = this.world.GetPhysicsSystem().GetBodyInterface();
		this.joints = new JointCopies(library, this.world.GetPhysicsSystem());
		this.rules = new CombineRules(library, this.world.GetPhysicsSystem());
		this.vector = new library.Vec3(0, 0, 0);
		this.position = new library.RVec3(0, 0, 0);
		this.rotation = new library.Quat(0, 0, 0, 1);
		this.everyTree = new library.BroadPhaseLayerFilter();
		this.everyLayer = new library.ObjectLayerFilter();
	}

	step(
		present: ReadonlySet<PhysicsBody>,
		joints: ReadonlySet<PhysicsJoint>,
		passing: Parameters<JointCopies["follow"]>[1],
		gravity: Vector3,
		milliseconds: number,
	): void {
		const steps = Math.min(maxSteps, Math.max(1, Math.ceil(milliseconds / 1000 / maxStep)));
		const seconds = Math.min(milliseconds / 1000, steps * maxStep);
		for (const [body, copy] of this.copies) {
			if (!present.has(body) || !isHeld(body)) {
				copy.dispose();
				this.copies.delete(body);
			}
		}
		for (const body of present) {
			const copy = this.copies.get(body);
			copy ? copy.follow(seconds) : this.hold(body);
			// Games give clones bodies of their own, and a node only disposes its last one.
			if (!copy && body.transformNode.isDisposed()) {
				body.dispose();
			}
		}
		this.forgetShapes();
		this.joints.follow(joints, passing, (body) => this.copies.get(body)?.held);
		if (seconds <= 0) {
			return;
		}
		this.rules.update(this.copies.keys());
		this.pull(gravity);
		this.world.Step(seconds, steps);
		// Parents first, since where a child is in its parent depends on them.
		const led = [...this.copies.values()].filter(({ isLed }) => isLed);
		for (const copy of led.sort((a, b) => a.depth - b.depth)) {
			copy.lead();
		}
	}

	private pull(gravity: Vector3): void {
		if (this.gravity?.equals(gravity)) {
			return;
		}
		this.gravity = gravity.clone();
		this.world.GetPhysicsSystem().SetGravity(this.toVector(gravity, metres));
		for (const copy of this.copies.values()) {
			copy.wake();
		}
	}

	/** Resting bodies sleep, and would otherwise float in the air when the body below them is removed. */
	wakeAround(body: Jolt.Body): void {
		const bounds = body.GetWorldSpaceBounds();
		bounds.ExpandBy(this.toVector(Vector3.One(), contactDistance));
		this.bodies.ActivateBodiesInAABox(bounds, this.everyTree, this.everyLayer);
	}

	/** The shape that was made under this key since the last step, or else a new one. The caller has to release it. */
	shareShape(key: string, make: () => Jolt.Shape): Jolt.Shape {
		const shape = this.shapes.get(key) ?? make();
		this.shapes.set(key, shape);
		shape.AddRef();
		return shape;
	}

	private forgetShapes(): void {
		for (const shape of this.shapes.values()) {
			shape.Release();
		}
		this.shapes.clear();
	}

	hold(body: PhysicsBody): SimulatedBody | null {
		let copy = this.copies.get(body);
		if (!copy && isHeld(body)) {
			copy = new BodyCopy(this, body);
			this.copies.set(body, copy);
		}
		return copy ?? null;
	}

	getFrame(parent: Node | null): ParentFrame | null {
		if (!parent) {
			return null;
		}
		let frame = this.frames.get(parent);
		const world = parent.getWorldMatrix();
		const version = parent.worldVersion;
		if (frame?.version !== version) {
			const rotation = Quaternion.FromRotationMatrix(world);
			const scaling = new Vector3();
			world.decompose(scaling);
			frame = { version, inverse: world.inverse(), rotation, inverseRotation: rotation.inverse(), scaling };
			this.frames.set(parent, frame);
		}
		return frame;
	}

	toVector({ x, y, z }: Vector3, scale: number): Jolt.Vec3 {
		this.vector.Set(x * scale, y * scale, z * scale);
		return this.vector;
	}

	toJoltPosition({ x, y, z }: Vector3): Jolt.RVec3 {
		this.position.Set(x * metres, y * metres, z * metres);
		return this.position;
	}

	toJoltQuat({ x, y, z, w }: Quaternion): Jolt.Quat {
		this.rotation.Set(x, y, z, w);
		return this.rotation;
	}

	dispose(): void {
		for (const copy of this.copies.values()) {
			copy.dispose();
		}
		this.copies.clear();
		this.forgetShapes();
		this.rules.dispose();
		this.joints.dispose();
		for (const made of [this.vector, this.position, this.rotation, this.everyTree, this.everyLayer, this.world]) {
			this.library.destroy(made);
		}
	}
}

/** Bodies are removed and added with their nodes, so that an undo restores both. */
function isHeld(body: PhysicsBody): boolean {
	const node = body.transformNode;
	return body.shape !== null && node.physicsBody === body && node._isInScene;
}

function createWorld(library: PhysicsLibrary): Jolt.JoltInterface {
	const count = Object.keys(layers).length;
	const pairs = new library.ObjectLayerPairFilterTable(count);
	pairs.EnableCollision(layers.still, layers.moving);
	pairs.EnableCollision(layers.moving, layers.moving);
	const trees = new library.BroadPhaseLayerInterfaceTable(count, count);
	for (const layer of Object.values(layers)) {
		const tree = new library.BroadPhaseLayer(layer);
		trees.MapObjectToBroadPhaseLayer(layer, tree);
		library.destroy(tree);
	}
	const settings = new library.JoltSettings();
	settings.mMaxBodies = 65_536;
	settings.mMaxBodyPairs = 65_536;
	// The maximum for which Jolt's memory for a step is sufficient.
	settings.mMaxContactConstraints = 16_384;
	settings.mObjectLayerPairFilter = pairs;
	settings.mBroadPhaseLayerInterface = trees;
	settings.mObjectVsBroadPhaseLayerFilter = new library.ObjectVsBroadPhaseLayerFilterTable(trees, count, pairs, count);
	const world = new library.JoltInterface(settings);
	library.destroy(settings);
	// Jolt's default lets bodies sink in by two centimetres, which is visible.
	const physics = world.GetPhysicsSystem().GetPhysicsSettings();
	physics.mPenetrationSlop = 0.002;
	// With Jolt's default of ten, a tower of ten small boxes sways until it collapses.
	physics.mNumVelocitySteps = 20;
	// With Jolt's default of one metre a second, billiard balls stop at the cushion. In a step, gravity adds less than this.
	physics.mMinVelocityForRestitution = 0.2;
	world.GetPhysicsSystem().SetPhysicsSettings(physics);
	return world;
}
