import type { Animatable } from "../animations/index.ts";
import { Vector3 } from "../maths/vector3.ts";
import { TellProblem } from "../misc/problems.ts";
import type { Scene } from "../scene/index.ts";
import { sceneServices } from "../scene/services.ts";
import type { TransformNode } from "../scene/transformNode.ts";
import { getPhysicsBodies, type PhysicsBody, type SimulatedBody } from "./physicsBody.ts";
import { getPhysicsJoints } from "./physicsJoint.ts";
import { PhysicsMotionType } from "./physicsKinds.ts";
import { getRagdolls } from "./ragdoll.ts";
import { createSimulation, startPhysics } from "./simulation/library.ts";
import type { Simulation } from "./simulation/simulation.ts";
import { maxFrameTime } from "./simulation/units.ts";

/** Limits for all bodies of a scene. */
export class PhysicsPlugin {
	/** Units per second. */
	maxLinearVelocity = 20_000;
	/** Radians per second. */
	maxAngularVelocity = 100;

	setVelocityLimits(linear: number, angular: number): void {
		this.maxLinearVelocity = linear;
		this.maxAngularVelocity = angular;
	}
}

/**
 * The physics of one scene. The simulation only runs while it moves something. If every body has `disableSync`, as in the editor,
 * it has no cost.
 */
export class PhysicsEngine {
	readonly gravity = new Vector3(0, -981, 0);
	private _simulation: Simulation | null = null;
	private _loading: Promise<void> | null = null;

	constructor(
		private readonly _scene: Scene,
		private readonly _plugin = new PhysicsPlugin(),
	) {
		Object.defineProperty(this, "_scene", { enumerable: false });
	}

	getPhysicsPlugin(): PhysicsPlugin {
		return this._plugin;
	}

	setGravity(gravity: Vector3): void {
		this.gravity.copyFrom(gravity);
	}

	/** A frame can't simulate more milliseconds than this. */
	get _maxFrameTime(): number {
		const isMoving = (body: PhysicsBody) => body.getMotionType() !== PhysicsMotionType.STATIC;
		return [...getPhysicsBodies(this._scene).leading].some(isMoving) ? maxFrameTime : Number.POSITIVE_INFINITY;
	}

	/** Advances all bodies and their nodes. The first body to be moved loads Jolt, unless `startPhysics` has done so; until then nothing moves. */
	_step(milliseconds: number): void {
		const { all, leading } = getPhysicsBodies(this._scene);
		if (leading.size === 0) {
			return;
		}
		const ragdolls = getRagdolls(this._scene);
		for (const ragdoll of ragdolls) {
			ragdoll._carryBodies();
		}
		const simulation = this._start();
		if (simulation) {
			const isMoving = (running: Animatable) => (running.target as Partial<TransformNode>).physicsBody && running.writes("position");
			simulation.animated = new Set(this._scene.animatables.filter(isMoving).map(({ target }) => target));
		}
		const passing = new Set([...ragdolls].flatMap(({ _passing }) => _passing));
		simulation?.step(all, getPhysicsJoints(this._scene), passing, this.gravity, milliseconds);
		for (const ragdoll of ragdolls) {
			ragdoll._carryBones();
		}
	}

	/** Adds a body to the simulation before its next step would do so. */
	_simulate(body: PhysicsBody): SimulatedBody | null {
		return this._start()?.hold(body) ?? null;
	}

	private _start(): Simulation | null {
		if (this._scene.isDisposed) {
			return null; // nobody would dispose another simulation
		}
		this._simulation ??= createSimulation(this._plugin);
		if (!this._simulation) {
			this._loading ??= startPhysics().catch((error) => TellProblem("error", "Physics could not be started, so bodies don't move.", error));
		}
		return this._simulation;
	}

	dispose(): void {
		this._simulation?.dispose();
		this._simulation = null;
	}
}

sceneServices.createPhysicsEngine = (scene, plugin) => new PhysicsEngine(scene, plugin);
