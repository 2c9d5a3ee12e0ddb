/*
 * Checks that environment shadows take their casters from the shadow maps of the scene's lights,
 * and that the effect is saved only with the camera whose entry held it.
 */
import { DirectionalLight, FreeCamera, MeshBuilder, NullEngine, PointLight, Scene, ShadowGenerator, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { iblShadows } from "./edited-effects.ts";
import { updateIblShadowsRenderPipeline } from "./ibl-shadows.ts";
import { loadCameraEffects, serializeCameraEffects } from "./index.ts";

test("what casts shadows for any lamp stands in the light of the environment, on the camera whose file says so", () => {
	const scene = new Scene(new NullEngine());
	const [camera, other] = ["one", "other"].map((name) => new FreeCamera(name, Vector3.Zero(), scene));
	const [box, ball, floor] = ["box", "ball", "floor"].map((name) => MeshBuilder.CreateBox(name, { size: 1 }, scene));
	const instance = box!.createInstance("instance");
	const sun = new ShadowGenerator(64, new DirectionalLight("sun", new Vector3(0, -1, 0), scene));
	const generator = new ShadowGenerator(64, new PointLight("lamp", Vector3.Zero(), scene));
	// The box is in both lists and the instance in one: the three entries here and the one below
	// must come out as box and ball.
	sun.getShadowMap()!.renderList = [box!, ball!, instance];
	generator.getShadowMap()!.renderList = [box!];

	// No camera has the effect yet, so this returns before it collects anything.
	updateIblShadowsRenderPipeline(scene);
	const record = { resolutionExp: 5, sampleDirections: 3, shadowRemanence: 0.5, shadowOpacity: 0.4 };
	loadCameraEffects(camera!, { iblShadowsRenderPipeline: record }, (error) => expect.unreachable(String(error)));
	// With the other camera active, the update must find the pipeline by going through the scene's
	// cameras.
	scene.activeCamera = other!;
	updateIblShadowsRenderPipeline(scene);
	const pipeline = iblShadows.slotOf(camera!).effect!;
	expect([...pipeline.shadowCasters]).toEqual([box, ball]);
	expect(pipeline.shadowCasters.has(floor!)).toBe(false);
	expect(serializeCameraEffects(camera!)).toMatchObject({ iblShadowsRenderPipeline: record });
	expect(serializeCameraEffects(other!)).toEqual({ cameraId: other!.id });
});
