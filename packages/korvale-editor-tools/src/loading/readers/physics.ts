/*
 * Sets the gravity of a whole scene, then waits for the physics library and parses the stored
 * aggregate of each new node.
 */
import { startPhysics, Vector3 } from "korvale";
import { parsePhysicsAggregate } from "../../physics/aggregate-record.ts";
import type { ExportedScene } from "./exported-scene.ts";

/** Physics bodies and gravity. Jolt is only loaded if the scene uses it. */
export async function readPhysics({ scene, former }: ExportedScene): Promise<void> {
	const nodes = [...scene.transformNodes, ...scene.meshes].filter((node) => node.metadata?.physicsAggregate && !former?.has(node));
	const gravity = !former && scene.metadata?.physicsGravity;
	if (gravity) {
		const vector = Vector3.FromArray(gravity);
		// An engine that already exists only gets the new gravity.
		scene.getPhysicsEngine() ? scene.getPhysicsEngine()!.setGravity(vector) : scene.enablePhysics(vector);
	}
	if (nodes.length === 0) {
		return;
	}
	await startPhysics();
	// The scene may have been disposed during the wait, and then no bodies are made.
	for (const node of scene.isDisposed ? [] : nodes) {
		parsePhysicsAggregate(node, node.metadata!.physicsAggregate);
	}
}
