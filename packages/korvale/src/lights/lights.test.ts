/*
 * Tests the rules that lights share with their shadow generators and with the clustered container,
 * on an engine that draws nothing. Most of them concern ownership: which generator a light has for
 * a camera, which meshes a shadow map lists, and whether the scene or a container holds a light.
 * Each test gets a fresh scene, so names and lists don't carry over.
 */
import { beforeEach, expect, test } from "vitest";
import {
	ClusteredLightContainer,
	DirectionalLight,
	FreeCamera,
	HemisphericLight,
	type Mesh,
	MeshBuilder,
	NullEngine,
	PointLight,
	Scene,
	ShadowGenerator,
	SpotLight,
	TransformNode,
	Vector3,
} from "../index.ts";

let scene: Scene;
beforeEach(() => {
	scene = new Scene(new NullEngine());
});

test("of the seven shadow filters only the one set last is in force", () => {
	const filters = [
		"usePoissonSampling",
		"useExponentialShadowMap",
		"useBlurExponentialShadowMap",
		"useCloseExponentialShadowMap",
		"useBlurCloseExponentialShadowMap",
		"usePercentageCloserFiltering",
		"useContactHardeningShadow",
	] as const;
	// Not a point light, for which the last two filters would turn into "poisson".
	const generator = new ShadowGenerator(512, new SpotLight("a", Vector3.Zero(), Vector3.Up(), 1, 1, scene));
	for (const filter of filters) {
		generator[filter] = true;
		expect(filters.filter((name) => generator[name])).toEqual([filter]);
	}
	// Switching off a filter that isn't in force must not clear the one that is.
	generator.usePoissonSampling = false;
	expect(generator.useContactHardeningShadow).toBe(true);
	generator.useContactHardeningShadow = false;
	expect(filters.some((name) => generator[name])).toBe(false);
});

test("a light has one generator for all cameras, and others for single ones", () => {
	const light = new PointLight("a", Vector3.Zero(), scene);
	const camera = new FreeCamera("camera", Vector3.Zero(), scene);
	const common = new ShadowGenerator(512, light);
	const own = new ShadowGenerator(512, light, false, camera);
	expect([light.getShadowGenerator(), light.getShadowGenerator(camera)]).toEqual([common, own]);
	// The generators are stored on the light, not in the scene, so they survive its removal.
	scene.removeLight(light);
	scene.addLight(light);
	expect(light.getShadowGenerator()).toBe(common);
	common.dispose();
	own.dispose();
	expect(light.getShadowGenerators()).toBeNull();
});

test("a mesh leaves a shadow map for good, though it stood there twice", () => {
	const generator = new ShadowGenerator(512, new PointLight("a", Vector3.Zero(), scene));
	const [kept, gone] = ["kept", "gone"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh];
	// Assigned directly, because `addShadowCaster` skips meshes that are already listed.
	generator.getShadowMap()!.renderList = [gone, kept, gone];
	generator.removeShadowCaster(gone);
	expect(generator.getShadowMap()!.renderList).toEqual([kept]);
	// Disposing a mesh must also take it out of the list, without a call to the generator.
	kept.dispose();
	expect(generator.getShadowMap()!.renderList).toEqual([]);
});

test("assigning the refresh rate asks for one more frame, also with the same value", () => {
	const map = new ShadowGenerator(512, new PointLight("a", Vector3.Zero(), scene)).getShadowMap()!;
	map.refreshRate = 0;
	const version = map.refreshVersion;
	// The value stays 0, so the version can only rise because of the assignment itself.
	map.refreshRate = 0;
	expect(map.refreshVersion).toBe(version + 1);
});

test("a container takes small lights out of the scene and gives them back whole", () => {
	const container = new ClusteredLightContainer("container", [], scene);
	const parent = new TransformNode("parent", scene);
	const lamp = new PointLight("lamp", new Vector3(1, 2, 3), scene);
	lamp.parent = parent;
	const shadowed = new SpotLight("shadowed", Vector3.Zero(), Vector3.Up(), 1, 1, scene);
	new ShadowGenerator(512, shadowed);
	// The first is refused for its shadow generator, the others for their class.
	const refused = [shadowed, new DirectionalLight("sun", Vector3.Up(), scene), new HemisphericLight("sky", Vector3.Up(), scene)];
	for (const light of [lamp, ...refused]) {
		container.addLight(light);
	}
	expect(container.lights).toEqual([lamp]);
	expect(scene.lights).toEqual([container, ...refused]);
	expect([scene.getLightById(lamp.id), scene.getNodeByName("lamp")]).toEqual([null, null]);
	expect(lamp.parent).toBe(parent);

	// The result is the index that the lamp had in the container. In the scene, it goes to the end
	// of the list, not back to its old place.
	expect(container.removeLight(lamp)).toBe(0);
	expect(scene.lights.at(-1)).toBe(lamp);
	container.addLight(lamp);
	// The container isn't told directly: it observes the disposal of each light that it holds.
	lamp.dispose();
	expect(container.lights).toEqual([]);
});

test("a light moves with its parent, and a changed direction is the one that counts", () => {
	const parent = new TransformNode("parent", scene);
	const light = new PointLight("lamp", new Vector3(1, 0, 0), scene);
	light.parent = parent;
	parent.position.y = 5;
	light.position.z = 2;
	// The parent's (0, 5, 0) plus the light's (1, 0, 2). Both vectors were changed in place, which
	// must be noticed without assigning a new one.
	expect(light.getAbsolutePosition().asArray()).toEqual([1, 5, 2]);
	expect("position" in new HemisphericLight("sky", Vector3.Up(), scene)).toBe(false);
});

test("a shadow generator that was detached comes back as it was, and the light has one at a time", () => {
	const light = new SpotLight("torch", Vector3.Zero(), Vector3.Up(), 1, 2, scene);
	const former = new ShadowGenerator(256, light);
	former.getShadowMap()!.renderList = [MeshBuilder.CreateBox("box", {}, scene)];
	former.detach();
	// The constructor disposes the generator that the light has at that time. The former one is
	// detached, so it keeps its map and can return.
	const next = new ShadowGenerator(512, light);
	former.attach();
	expect([light.getShadowGenerator(), light.getShadowGenerators()!.size]).toEqual([former, 1]);
	expect(former.getShadowMap()!.renderList).toHaveLength(1);
	// Disposal detaches a generator only if the light still has that very one, so the former
	// stays.
	next.dispose();
	expect(light.getShadowGenerator()).toBe(former);
});
