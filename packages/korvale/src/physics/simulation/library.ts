import type Jolt from "jolt-physics";
import type { PhysicsPlugin } from "../physicsEngine.ts";
import type { Simulation } from "./simulation.ts";

/** Jolt with all its classes. */
export type PhysicsLibrary = typeof Jolt;

let loaded: { library: PhysicsLibrary; simulation: typeof import("./simulation.ts") } | null = null;
let starting: Promise<void> | null = null;

/** Loads Jolt, once for the page or process. All callers wait for the same promise. After a failure, the next call tries again. */
export function startPhysics(): Promise<void> {
	starting ??= load().catch((error) => {
		starting = null;
		throw error;
	});
	return starting;
}

async function load() {
	// The simulation is loaded with Jolt, so that the first frame of a game without physics needn't wait for it.
	const [{ default: start }, simulation] = await Promise.all([import("#rigid-bodies"), import("./simulation.ts")]);
	loaded = { library: await start(), simulation };
}

/** Null until `startPhysics` has resolved. */
export function getPhysicsLibrary(): PhysicsLibrary | null {
	return loaded?.library ?? null;
}

/** Null until `startPhysics` has resolved. */
export function createSimulation(plugin: PhysicsPlugin): Simulation | null {
	return loaded && new loaded.simulation.Simulation(loaded.library, plugin);
}
