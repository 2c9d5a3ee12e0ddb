import { PhysicsPlugin, type Scene, startPhysics, Vector3 } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../reason.ts";

/** Scenes are measured in centimetres, and so is the gravity of the earth. */
const earthGravity = new Vector3(0, -981, 0);

/** Sets a scene's gravity. Bodies only fall in games: in the edited scene they never move their meshes. */
export function enablePhysics(scene: Scene): void {
	const plugin = new PhysicsPlugin();
	plugin.setVelocityLimits(20_000, 100);
	scene.enablePhysics(earthGravity, plugin);
}

/**
 * Loads the physics engine once for the window; further calls wait for the same load. Editing works without it. After a failure,
 * the next call tries again.
 */
export async function initializePhysics(editor: EditorWindow): Promise<void> {
	try {
		await startPhysics();
	} catch (error) {
		editor.layout.console.error(`Physics could not be started, so bodies don't move in games: ${reasonOf(error)}`);
	}
}
