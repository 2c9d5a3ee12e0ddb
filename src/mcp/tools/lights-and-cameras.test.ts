/*
 * Tests the MCP handlers for lights, shadows, the clustered light container, cameras and their
 * post-processes. Each test starts with a new editor, and `call` runs a handler in it
 * synchronously, so errors can be caught with a plain `toThrow`. Several tests make a wrong call
 * after a right one, to show that a refusal leaves what was there. The last one also saves the
 * scene and opens it again, to compare the effects before and after.
 */
import { type CascadedShadowGenerator, MeshBuilder, type PlainRecord, type PointLight } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { openScene, project, scenePath, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import type { Editor } from "../../editor/main.tsx";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { saveScene } from "../../project/save/scene.ts";
import { giveToLink } from "../../tools/scene/contents.ts";
import { postProcessTypes } from "../descriptions/lights-and-cameras.ts";
import { lightsAndCamerasHandlers } from "./lights-and-cameras.ts";

// Vitest hoists these calls above the imports, so the modules under test get the replacements.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

let window: SelectingEditor;

beforeEach(() => {
	window = createSelectingEditor();
	const { scene, editor } = window;
	Object.assign(editor.layout.preview, {
		// Does only what the tests read afterwards: it changes the scene's active camera.
		switchToCamera: (camera: typeof scene.activeCamera) => {
			scene.activeCamera = camera;
		},
	});
});

/**
 * The last parameter allows a call in another window, which the test with the reopened scene
 * needs.
 */
const call = (name: keyof typeof lightsAndCamerasHandlers, data: PlainRecord = {}, { editor, scene } = window) =>
	lightsAndCamerasHandlers[name](scene, data, { editor: editor as Editor }) as PlainRecord;

test("a light takes what its kind has, also when it is 0", () => {
	// An intensity of 0 is a value, not a missing one, so a check for truthiness would lose it.
	// The position is given although this kind of light has none, and must not appear in the
	// answer.
	const sky = call("create_light", { type: "hemispheric", name: "Sky", position: [1, 2, 3], intensity: 0 });
	expect(sky).toMatchObject({ name: "Sky", className: "HemisphericLight", direction: [0, 1, 0] });
	expect(sky).not.toHaveProperty("position");
	expect(window.scene.getLightByName("Sky")?.intensity).toBe(0);
	// The direction has only two numbers; the third is filled up with 0.
	const light = call("create_light", { type: "spot", position: [1, 2, 3], direction: [0, -1], color: [1, 0, 0], range: 50, angle: 1 });
	expect(light).toMatchObject({ name: "New Spot Light", position: [1, 2, 3], direction: [0, -1, 0] });
	expect(window.scene.getLightById(light["id"])).toMatchObject({ range: 50, angle: 1, diffuse: { r: 1, g: 0, b: 0 } });
});

// `constructor` is there because plain objects inherit a property of that name, so a careless
// lookup of the type would find something. The null color and the wrong target check that no
// half-made light or camera stays behind.
test.each<[name: keyof typeof lightsAndCamerasHandlers, data: PlainRecord, error: string]>([
	["create_light", { type: "constructor" }, "Unknown light type: constructor"],
	["create_light", { type: "point", parentName: "nobody" }, "Node not found: nobody"],
	["create_light", { type: "point", color: null }, "Cannot coerce value to Color3: null"],
	["create_camera", { type: "Free" }, "Unknown camera type: Free"],
	["create_camera", { type: "free", target: "there" }, 'Cannot coerce value to Vector3: "there"'],
	["set_active_camera", { nodeName: "box" }, 'Node "box" is not a camera.'],
	["set_light_shadows", { nodeName: "box", enabled: true }, 'Node "box" is not a light.'],
	["remove_light_from_clustered_container", { nodeName: "box" }, 'Node "box" is not a light.'],
	[
		"set_camera_post_process",
		{ nodeName: "camera", type: "fog" },
		'Unknown post-process type "fog". Supported: default, ssao, ssr, motionBlur, vls, taa.',
	],
])("%s %o fails and leaves nothing behind", (name, data, error) => {
	const { scene } = window;
	MeshBuilder.CreateBox("box", {}, scene);
	// Includes the active camera, since a failed call must not switch it either.
	const count = () => [scene.lights.length, scene.cameras.length, scene.activeCamera?.name];
	const before = count();
	// An error object makes Vitest compare the whole message, where a string would only have to be
	// contained in it.
	expect(() => call(name, data)).toThrow(new Error(error));
	expect(count()).toEqual(before);
});

test("shadows come as asked, and a wrong wish leaves those that are there", () => {
	const { scene } = window;
	const box = MeshBuilder.CreateBox("box", {}, scene);
	call("create_light", { type: "directional", name: "Sun" });
	call("create_light", { type: "point", name: "Lamp" });
	call("create_light", { type: "hemispheric", name: "Sky" });
	const shadowsOf = (name: string) => scene.getLightByName(name)!.getShadowGenerator();

	call("set_light_shadows", { nodeName: "Lamp", enabled: true });
	// Kept to compare by identity below: an equal generator made anew would not pass.
	const previous = shadowsOf("Lamp");
	expect([previous?.getClassName(), previous?.getShadowMap()?.getRenderSize(), previous?.getShadowMap()?.renderList]).toEqual([
		"ShadowGenerator",
		1024,
		[box],
	]);
	// The lamp already has shadows here, so a wrong type or map size has to be noticed before the
	// present generator is given up.
	expect(() => call("set_light_shadows", { nodeName: "Lamp", enabled: true, generatorType: "cascaded" })).toThrow(
		'A CascadedShadowGenerator can only be created on a directional light. Light "Lamp" is a PointLight. Use generatorType "classic" instead, or change the light to a directional light.',
	);
	expect(() => call("set_light_shadows", { nodeName: "Lamp", enabled: true, mapSize: 102_400 })).toThrow("mapSize");
	// A hemispheric light can't have a shadow generator at all.
	expect(() => call("set_light_shadows", { nodeName: "Sky", enabled: true })).toThrow("casts no shadows");
	expect(shadowsOf("Lamp")).toBe(previous);

	const values = { mapSize: 2048, generatorType: "cascaded", numCascades: 2, darkness: 0.5 };
	call("set_light_shadows", { nodeName: "Sun", enabled: true, ...values });
	// `lambda` isn't among the values asked for, so the 1 expected below is what a cascaded
	// generator gets without being told.
	const { lambda, numCascades, darkness } = shadowsOf("Sun") as CascadedShadowGenerator;
	expect([lambda, numCascades, darkness, shadowsOf("Sun")?.getShadowMap()?.getRenderSize()]).toEqual([1, 2, 0.5, 2048]);

	// Leaving out `enabled` turns the shadows off.
	call("set_light_shadows", { nodeName: "Sun" });
	expect(shadowsOf("Sun")).toBeNull();
});

test("a light goes into the container, out, and in again", () => {
	const { scene, editor } = window;
	const container = editor.layout.preview.clusteredLightContainer!;
	const { id } = call("create_light", { type: "point", name: "Lamp" });
	const light = scene.getLightById(id) as PointLight;
	// The lamp has only been created so far, so there is nothing to take out.
	expect(() => call("remove_light_from_clustered_container", { nodeId: id })).toThrow(
		'Light "Lamp" is not part of the clustered light container.',
	);
	call("set_light_shadows", { nodeId: id, enabled: true });
	expect(() => call("add_light_to_clustered_container", { nodeId: id })).toThrow(
		'Light "Lamp" casts shadows and cannot be added to the clustered light container.',
	);
	// The shadows have to go first, as the refusal above shows.
	call("remove_light_shadows", { nodeId: id });
	call("add_light_to_clustered_container", { nodeId: id });
	// A light in the container is no longer in the scene's own list, so it is in one of the two
	// places and not in both.
	expect([container.lights, scene.lights.includes(light)]).toEqual([[light], false]);
	// Uses the name this time: the lamp has to be found although `scene.lights` doesn't hold it.
	call("remove_light_from_clustered_container", { nodeName: "Lamp" });
	expect([container.lights, scene.lights.includes(light)]).toEqual([[], true]);
	// Put back, so that the list below starts with it.
	call("add_light_to_clustered_container", { nodeName: "Lamp" });

	// The container as parent takes in the spot light, but not the directional one, which it can't
	// hold.
	call("create_light", { type: "directional", name: "Sun", parentName: container.name });
	call("create_light", { type: "spot", name: "Spot", parentName: container.name });
	expect(container.lights.map(({ name }) => name)).toEqual(["Lamp", "Spot"]);
	expect(() => call("add_light_to_clustered_container", { nodeName: "Sun" })).toThrow("only holds point and spot lights");
	// A second container isn't made: the answer has the id of the one that is there.
	expect(call("create_clustered_light_container")).toMatchObject({ id: container.id, className: "ClusteredLightContainer" });
});

test("what a linked scene brings is not changed", () => {
	const { id } = call("create_light", { type: "point" });
	// Marks the light as content of the link, which is what the handler refuses to change.
	giveToLink([window.scene.getLightById(id)!], new SceneLinkNode("yard", window.scene));
	expect(() => call("set_light_shadows", { nodeId: id, enabled: true })).toThrow("belongs to a linked scene");
});

test("effects stay with their camera, after the scene is opened again, too", async () => {
	const { editor, scene } = window;
	MeshBuilder.CreateBox("box", {}, scene);
	const { id } = call("create_camera", { type: "universal", name: "Eye", position: [0, 50, -200], target: [0, 0, 0] });
	// Finds the camera by name, so the same helper works in the reopened scene when that is passed
	// in.
	const read = (from = window): PlainRecord => call("get_camera_post_processes", { nodeName: "Eye" }, from);
	const none = Object.fromEntries(postProcessTypes.map((type) => [type, null]));
	// Creating a camera doesn't make it the active one. After effects have been set, `isActive` is
	// expected to be true.
	expect(read()).toEqual({ camera: "Eye", cameraId: id, isActive: false, postProcesses: none });

	for (const type of postProcessTypes) {
		expect(call("set_camera_post_process", { nodeId: id, type })).toMatchObject({ camera: "Eye", type, enabled: true });
	}
	const before = read()["postProcesses"];
	// `bloomSize` isn't a known property. It is reported in the answer, while the two others are
	// still applied.
	const properties = { bloomEnabled: true, bloomWeight: 0.7, bloomSize: 5 };
	const { config, unknownProperties } = call("set_camera_post_process", { nodeId: id, type: "default", properties });
	expect(unknownProperties).toEqual(["bloomSize"]);
	// Properties that weren't named keep the values they had before.
	expect(config).toEqual({ ...before.default, bloomEnabled: true, bloomWeight: 0.7 });
	// The valid weight comes before the wrong value. The weight of 0.7 expected below shows that
	// such a call is refused as a whole and doesn't stop halfway.
	expect(() =>
		call("set_camera_post_process", { nodeId: id, type: "default", properties: { bloomWeight: 0.1, bloomEnabled: "no" } }),
	).toThrow("bloomEnabled");
	expect(call("set_camera_post_process", { nodeId: id, type: "taa", enabled: false })).toMatchObject({ enabled: false, config: null });
	expect(read()).toMatchObject({ isActive: true, postProcesses: { default: config, taa: null } });
	// Six types were turned on and `taa` was turned off again, which leaves five.
	expect(Object.values(read()["postProcesses"]).filter(Boolean)).toHaveLength(5);

	const { postProcesses } = read();
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const reopened = await openScene();
	// The reopened scene comes without `select`, which the type of the window asks for, so an
	// empty one is added.
	expect(read({ ...reopened, select() {} })["postProcesses"]).toEqual(postProcesses);
});
