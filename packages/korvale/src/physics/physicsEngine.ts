import { Vector3 } from "../maths/vector3.ts";
import type { Scene } from "../scene/index.ts";
import { sceneServices } from "../scene/services.ts";
import { getPhysicsBodies, type PhysicsBody, type SimulatedBody } from "./physicsBody.ts";
import { getPhysicsJoints } from "./physicsJoint.ts";
import { getRagdolls } from "./ragdoll.ts";
import { getPhysicsLibrary } from "./simulation/library.ts";
import { Simulation } from "./simulation/simulation.ts";

/** What the simulation holds all bodies of a scene to. */
export class PhysicsPlugin {
	/** Units a second. */
	maxLinearVelocity = 20_000;
	/** Radians a second. */
	maxAngularVelocity = 100;

	setVelocityLimits(linear: number, angular: number): void {
		this.maxLinearVelocity = linear;
		this.maxAngularVelocity = angular;
	}
}

/**
 * The physics of one scene. The simulation itself works only while it moves something: a scene in which every body has
 * `disableSync`, as under an editor, costs nothing.
 */
export class PhysicsEngine {
	readonly gravity = new Vector3(0, -981, 0);
	private _simulation: Simulation | null = null;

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

	/** Moves all bodies on, and their nodes with them. Waits until `startPhysics` has loaded Jolt. */
	_step(milliseconds: number): void {
		const { all, leading } = getPhysicsBodies(this._scene);
		if (leading.size === 0) {
			return;
		}
		const ragdolls = getRagdolls(this._scene);
		for (const ragdoll of ragdolls) {
			ragdoll._carryBodies();
		}
		this._start()?.step(all, getPhysicsJoints(this._scene), this.gravity, milliseconds);
		for (const ragdoll of ragdolls) {
			ragdoll._carryBones();
		}
	}

	/** Brings a body into the simulation before its next step would. */
	_simulate(body: PhysicsBody): SimulatedBody | null {
		return this._start()?.hold(body) ?? null;
	}

	private _start(): Simulation | null {
		const library = getPhysicsLibrary();
		if (!this._simulation && library) {
			this._simulation = new Simulation(library, this._plugin);
		}
		return this._simulation;
	}

	dispose(): void {
		this._simulation?.dispose();
		this._simulation = null;
	}
}

sceneServices.createPhysicsEngine = (scene, plugin) => new PhysicsEngine(scene, plugin);
