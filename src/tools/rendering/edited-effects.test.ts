/*
 * Checks two promises of the per-camera configurations: loading an entry reports a lost mesh but
 * still applies the other values, and disposing a scene removes what was kept for its cameras.
 */
import { FreeCamera, MeshBuilder, NullEngine, Scene, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { lightScattering } from "./edited-effects.ts";
import { loadCameraEffects } from "./index.ts";

test("who opens a scene hears when the mesh is gone that light rays came from", () => {
	const scene = new Scene(new NullEngine());
	const camera = new FreeCamera("view", Vector3.Zero(), scene);
	// The floor comes first because it is the mesh that the message must name once the wanted one
	// is gone.
	const [, lamp] = ["floor", "lamp"].map((name) => MeshBuilder.CreateBox(name, { size: 1 }, scene));
	const load = (meshId: string) => {
		const heard: string[] = [];
		// On the second load this starts from the values of the effect that the first load built,
		// with only the mesh id made wrong.
		const record = { ...lightScattering.configurations.get(camera), meshId, exposure: 0.5, customMeshPosition: [0, 0, 0] };
		loadCameraEffects(camera, { vlsPostProcess: record }, (error) => heard.push(String(error)));
		return { heard, effect: lightScattering.slotOf(camera).effect! };
	};
	expect(load(lamp!.id)).toMatchObject({ heard: [], effect: { mesh: lamp, exposure: 0.5 } });
	const { heard, effect } = load("gone");
	expect(heard).toEqual([expect.stringMatching(/"view".*is gone.*"floor"/)]);
	expect(effect.exposure).toBe(0.5);
});

test("what is known of a camera's effects goes with its scene", () => {
	const { configurations } = lightScattering;
	const [open, closed] = [new Scene(new NullEngine()), new Scene(new NullEngine())];
	const kept = new FreeCamera("kept", Vector3.Zero(), open);
	configurations.set(kept, null);
	configurations.set(new FreeCamera("gone", Vector3.Zero(), closed), null);
	// The configurations are shared by the tests of this module, so only the difference counts:
	// run in order, three cameras are known here and two afterwards.
	const { size } = configurations;
	closed.dispose();
	expect(configurations.size).toBe(size - 1);
	expect(configurations.has(kept)).toBe(true);
});
