import { PhysicsPlugin, type Scene, startPhysics, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../reason.ts";

/** Scenes are measured in centimetres, and so is the gravity of the earth. */
const earthGravity = new Vector3(0, -981, 0);

/** Gives a scene its gravity. Its bodies fall in a game only: those of the edited scene never move their meshes. */
export function enablePhysics(scene: Scene): void {
	const plugin = new PhysicsPlugin();
	plugin.setVelocityLimits(20_000, 100);
	scene.enablePhysics(earthGravity, plugin);
}

/**
 * Loads the physics engine, once for the window: whoever calls this first or meanwhile waits for the same start.
 * Editing does without it, so that nobody need wait; after a failure the next call tries again.
 */
export async function initializePhysics(editor: EditorWindow): Promise<void> {
	try {
		await startPhysics();
	} catch (error) {
		editor.layout.console.error(`Physics could not be started, so nothing falls in games: ${reasonOf(error)}`);
	}
}
