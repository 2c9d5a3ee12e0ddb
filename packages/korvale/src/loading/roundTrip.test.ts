/*
 * Checks that scenes, meshes, skins, shadow generators and animation groups survive being
 * serialized and read back. All tests share an engine without a display and a scene, both rebuilt
 * before each test. Those that load install a `FileReading.read` that answers with bytes from
 * memory, so the real path of URL building, plug-in choice and parsing still runs. Loading usually
 * goes into a second scene on the same engine, which keeps the original for comparison.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
	Animation,
	AnimationGroup,
	AppendSceneAsync,
	Bone,
	CascadedShadowGenerator,
	Color3,
	CubeTexture,
	DirectionalLight,
	FileReading,
	FreeCamera,
	type HDRCubeTexture,
	LoadAssetContainerAsync,
	Matrix,
	MeshBuilder,
	MultiMaterial,
	NullEngine,
	PBRMaterial,
	PointLight,
	Scene,
	SceneLoader,
	SceneSerializer,
	ShadowGenerator,
	Skeleton,
	StandardMaterial,
	TransformNode,
	Vector3,
} from "../index.ts";

let engine: NullEngine;
let scene: Scene;

beforeEach(() => {
	engine = new NullEngine();
	scene = new Scene(engine);
	// Until a test installs its own reader, each read rejects with the URL, so no test depends on
	// real files.
	FileReading.read = async (url) => {
		throw new Error(`no file ${url}`);
	};
});

afterEach(() => {
	engine.dispose();
	// The reader is shared module state and would otherwise outlive the test.
	FileReading.read = null;
});

/** Larger than 32 bits, and than what a 32-bit shift would keep. */
const largeId = 1_797_964_837_591_123;

test("shadow generators find their light and keep their casters", () => {
	const box = MeshBuilder.CreateBox("box", {}, scene);
	// The first round's light stays in the scene, so the second round's record has two lights
	// called "sun" to choose between.
	for (const type of [ShadowGenerator, CascadedShadowGenerator]) {
		const light = new DirectionalLight("sun", new Vector3(0, -1, 0), scene);
		const generator = new type(2048, light).addShadowCaster(box);
		generator.useContactHardeningShadow = true;
		generator.getShadowMap()!.refreshRate = 0;
		// Going through text leaves only what a file could hold; `undefined` values, for example,
		// disappear.
		const record = JSON.parse(JSON.stringify(generator.serialize()));
		// The light must have no generator before parsing, or the check after it would also pass
		// with the old one.
		generator.dispose();
		expect(light.getShadowGenerator()).toBeNull();
		const parsed = type.Parse(record, scene)!;
		expect(light.getShadowGenerator()).toBe(parsed);
		expect(parsed.getShadowMap()!.renderList).toEqual([box]);
		expect(parsed.serialize()).toEqual(record);
	}
	expect(ShadowGenerator.Parse({ lightId: "gone" }, scene)).toBeNull();
});

test("a scene with one object of every kind goes to a file and back", async () => {
	const group = new TransformNode("group", scene);
	const box = MeshBuilder.CreateBox("box", { size: 2 }, scene);
	box.parent = group;
	box.createInstance("twin").position.x = 5;
	const material = new MultiMaterial("many", scene);
	material.subMaterials = [new PBRMaterial("pbr", scene), new StandardMaterial("standard", scene)];
	box.material = material;
	const light = new PointLight("lamp", Vector3.Zero(), scene);
	light.parent = box;
	new ShadowGenerator(512, light).addShadowCaster(box);
	scene.activeCamera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	const left = MeshBuilder.CreateSphere("left out", {}, scene);
	scene.fogColor = new Color3(0.1, 0.2, 0.3);
	scene.environmentTexture = new CubeTexture("/sky.env", scene);
	// The number is below 2^53, so JSON keeps it exactly, and a difference after loading would
	// come from the reader.
	box.uniqueId = largeId;

	// The filter rejects only the sphere mesh. Its geometry drops out because geometries are
	// written only when a saved mesh refers to their id.
	const record = await SceneSerializer.SerializeAsync(scene, { filter: (object) => object !== left });
	const text = JSON.stringify(record);
	expect(text).not.toContain("left out");

	FileReading.read = async (url) => {
		// Only this URL is answered, so both loads below have to arrive at it, one from a full
		// path and one from a folder plus a name.
		if (url !== "/game/level.korvale") {
			throw new Error("no such file");
		}
		return new TextEncoder().encode(text).buffer as ArrayBuffer;
	};
	const second = new Scene(engine);
	await AppendSceneAsync("/game/level.korvale", second);
	expect(second.getMeshByName("box")!.parent!.name).toBe("group");
	expect(second.getMeshByName("box")!.uniqueId).toBe(largeId);
	expect(second.activeCamera!.name).toBe("camera");
	// Saving the loaded scene again must give the same record. Both sides have been through JSON,
	// so typed arrays and missing values compare in the same form.
	expect(JSON.parse(JSON.stringify(await SceneSerializer.SerializeAsync(second)))).toEqual(JSON.parse(text));

	// With an explicit `rootUrl`, the name isn't split: "/game/" and "level.korvale" are simply
	// joined.
	const container = await LoadAssetContainerAsync("level.korvale", second, { rootUrl: "/game/" });
	expect(container.meshes.map(({ name }) => name)).toEqual(["box", "twin"]);
	expect(container.meshes[0]!.material).toBe(container.multiMaterials[0]);
	// The two meshes are those of the append. The container holds its own pair with the same
	// names, and disposing it must not touch the scene's.
	expect(second.meshes).toHaveLength(2);
	container.dispose();
	expect(second.meshes).toHaveLength(2);
});

test("a skin stays fitted to its bones, on its instances too", async () => {
	const skin = MeshBuilder.CreateBox("skin", {}, scene);
	skin.skeleton = new Skeleton("bones", "bones", scene);
	// This flag makes the serializer write the pose matrix into the mesh record as
	// `basePoseMatrix`.
	skin.skeleton.needInitialSkinMatrix = true;
	new Bone("root", skin.skeleton);
	skin.updatePoseMatrix(Matrix.Translation(0, 5, 0));
	skin.createInstance("twin");
	const text = JSON.stringify(await SceneSerializer.SerializeAsync(scene));
	FileReading.read = async () => new TextEncoder().encode(text).buffer as ArrayBuffer;
	const second = new Scene(engine);
	await AppendSceneAsync("/game/level.korvale", second);
	// Element 13 of a matrix is its y translation, so the 5 set in the pose matrix must reappear
	// there.
	expect(second.meshes.map((mesh) => [mesh.name, mesh.skeleton!.getTransformMatrices(mesh)[13]])).toEqual([
		["skin", 5],
		["twin", 5],
	]);
});

test("animation groups search the scene for their objects once, however many they are", async () => {
	const box = MeshBuilder.CreateBox("box", {}, scene);
	const countSearches = async (count: number) => {
		// Adds only the groups still missing: the call with 20 finds one from the first call and
		// creates 19.
		while (scene.animationGroups.length < count) {
			const animation = new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
			new AnimationGroup("turn", scene).addTargetedAnimation(animation, box);
		}
		const text = JSON.stringify(await SceneSerializer.SerializeAsync(scene));
		FileReading.read = async () => new TextEncoder().encode(text).buffer as ArrayBuffer;
		const second = new Scene(engine);
		// The spy has to be in place before loading, because it counts reads of the getter during
		// the append.
		const search = vi.spyOn(second, "_searched", "get");
		await AppendSceneAsync("/game/level.korvale", second);
		// Makes sure that the targets were really found; equal counts would prove nothing if
		// groups came back empty.
		expect(second.animationGroups.flatMap(({ targetedAnimations }) => targetedAnimations)).toHaveLength(count);
		return search.mock.calls.length;
	};
	const one = await countSearches(1);
	expect(await countSearches(20)).toBe(one);
});

test("an exported scene names the kind, size and rotation of its environment texture apart", async () => {
	// The class given here contradicts the separate type key of the record, which has to win.
	const environmentTexture = { name: "assets/sky.hdr", url: "assets/sky.hdr", customType: "KORVALE.CubeTexture" };
	const record = {
		environmentTexture,
		environmentTextureType: "KORVALE.HDRCubeTexture",
		environmentTextureSize: 128,
		environmentTextureRotationY: 2,
	};
	FileReading.read = async () => new TextEncoder().encode(JSON.stringify(record)).buffer as ArrayBuffer;
	await AppendSceneAsync("/game/level.korvale", scene);
	const sky = scene.environmentTexture as HDRCubeTexture;
	expect([sky.getClassName(), sky.size, sky.rotationY, sky.internalTexture!.url]).toEqual([
		"HDRCubeTexture",
		128,
		2,
		"/game/assets/sky.hdr",
	]);
});

test("a file that can't be read is named in the error, and the scene stays as it was", async () => {
	const box = MeshBuilder.CreateBox("box", {}, scene);
	const whole = SceneSerializer.SerializeMesh(box);
	const { vertexData } = whole.geometries;
	Object.assign(whole, { geometries: {} });
	// The mesh now refers to a separate file that the reader below doesn't have. `subMeshes`
	// vanishes in `JSON.stringify`.
	Object.assign(whole.meshes[0], { delayLoadingFile: "missing.korvalebinarymeshdata", subMeshes: undefined });
	expect(vertexData).toHaveLength(1);
	const files: Record<string, string> = {
		"/broken.korvale": "{ this is no JSON",
		"/half.korvale": JSON.stringify({ ...whole, animationGroups: [{ name: "no targets" }] }),
		"/incomplete.korvale": JSON.stringify(whole),
	};
	FileReading.read = async (url) => {
		if (!files[url]) {
			throw new Error("no such file");
		}
		return new TextEncoder().encode(files[url]).buffer as ArrayBuffer;
	};
	// Makes the append wait for separate geometry files, so that their failure rejects it.
	SceneLoader.ForceFullSceneLoadingForIncremental = true;
	const counts = () =>
		[scene.meshes, scene.materials, scene.geometries, scene.animationGroups, scene.rootNodes].map(({ length }) => length);
	// Taken once, so anything left behind by one failed file also shows up in the checks of the
	// later ones.
	const before = counts();
	for (const file of [...Object.keys(files), "/absent.korvale", "/picture.xyz"]) {
		await expect(AppendSceneAsync(file, scene), file).rejects.toThrow(file);
		expect(counts(), file).toEqual(before);
	}
	SceneLoader.ForceFullSceneLoadingForIncremental = false;
});
