import type Jolt from "jolt-physics";

/** Jolt with all its classes. */
export type PhysicsLibrary = typeof Jolt;

let library: PhysicsLibrary | null = null;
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
	const { default: start } = await import("#rigid-bodies");
	library = await start();
}

/** Null until `startPhysics` has resolved. */
export function getPhysicsLibrary(): PhysicsLibrary | null {
	return library;
}
