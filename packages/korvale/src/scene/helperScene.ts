import type { Engine } from "../engine/engine.ts";
import { helperScenes, lastScene } from "./lastScene.ts";
import { Scene } from "./scene.ts";

/** A scene for the application's own use. Objects that are created without a scene are still added to the user's. */
export function createHelperScene(engine: Engine): Scene {
	const { current } = lastScene;
	const scene = new Scene(engine);
	helperScenes.add(scene);
	lastScene.current = current;
	return scene;
}
