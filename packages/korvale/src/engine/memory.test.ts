/*
 * Builds fifty engines in a row, each with a scene that is animated, rendered and picked, disposes
 * them, and checks that none of the watched objects survives a forced garbage collection. The test
 * holds them only through weak references, so whatever remains is held by something that outlived
 * its engine.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { Animation, ArcRotateCamera, HemisphericLight, MeshBuilder, NullEngine, PBRMaterial, Scene, Vector3 } from "../index.ts";

setFlagsFromString("--expose-gc");
/**
 * The flag adds `gc` to contexts created after it is set, so the function is fetched from a new
 * one.
 */
const collectGarbage = runInNewContext("gc") as () => void;

function useEngine(): WeakRef<object>[] {
	const engine = new NullEngine();
	const scene = new Scene(engine);
	const camera = new ArcRotateCamera("camera", 1, 1, 10, Vector3.Zero(), scene);
	camera.attachControl();
	new HemisphericLight("light", Vector3.Up(), scene);
	const box = MeshBuilder.CreateBox("box", {}, scene);
	box.createInstance("instance");
	box.material = new PBRMaterial("material", scene);
	const animation = new Animation("move", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([{ frame: 0, value: 0 }]);
	scene.beginDirectAnimation(box, [animation], 0, 10, true);
	scene.render();
	scene.pick(10, 10);
	engine.dispose();
	// Only weak references leave the function; a strong one would keep its object alive and fail
	// the test.
	return [engine, scene, camera, box, box.material].map((object) => new WeakRef(object));
}

test("engines made and ended in a row leave nothing behind", async () => {
	const remains = Array.from({ length: 50 }, useEngine).flat();
	// A weak reference holds its object until the present task has ended.
	await new Promise((resolve) => setTimeout(resolve, 10));
	collectGarbage();
	const kept = remains.map((reference) => reference.deref()).filter((object) => object !== undefined);
	expect(kept.length, kept.map((object) => object.constructor.name).join(", ")).toBe(0);
});
