/*
 * Runs three tests for each entry of a table of object kinds: that a change moves the fields away
 * from their defaults, apart from the listed ones, that the record brings them back, and that a
 * copy has them too. An entry tells how to make an object and how to parse its record;
 * `changeValues` then alters the fields and `showValues` makes them comparable. The first test
 * backs the other two, since a field still at its default would look right even if it were lost on
 * the way. A last test takes a scene's own values through a whole file.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { changeValues, showSceneValues, showValues } from "../../../../tests/support/values.ts";
import {
	Animation,
	AnimationGroup,
	AppendSceneAsync,
	ArcRotateCamera,
	Camera,
	CascadedShadowGenerator,
	ClusteredLightContainer,
	ColorGradingTexture,
	CubeTexture,
	DirectionalLight,
	FileReading,
	FreeCamera,
	GPUParticleSystem,
	HDRCubeTexture,
	HemisphericLight,
	type InstancedMesh,
	Light,
	Material,
	Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	MultiMaterial,
	NullEngine,
	ParticleSystem,
	PBRMaterial,
	type PlainRecord,
	PointLight,
	Scene,
	SceneSerializer,
	ShaderMaterial,
	ShadowGenerator,
	Skeleton,
	SpotLight,
	StandardMaterial,
	Texture,
	TransformNode,
	UniversalCamera,
	Vector3,
} from "../index.ts";

// Copies and files keep every value, and none is left at its default: a field that somebody adds fails here until it is
// copied and saved, or named as one that need not be.

const identity = ["id", "uniqueId", "name"];

/**
 * Replaced before each test. The table below is built once, before there is a scene, so its
 * functions read this variable when they are called and not earlier.
 */
let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	// Reads stay pending for good, so no file arrives and none fails while values are being
	// compared.
	FileReading.read = () => new Promise(() => {});
});

/**
 * A kind without `clone` passes the copy test trivially, as the object is then compared with
 * itself.
 */
interface Saved {
	serialize(): PlainRecord;
	/** Particle systems want to know where their copy comes from. */
	clone?(name: string, owner: never): object | null;
}

/**
 * `make` and `parse` must give objects of the same class, since the tests compare constructors.
 * `fixed` is checked in both directions: an unchanged field that it lacks fails, and so does a
 * name in it whose value does change.
 */
interface Kind {
	make(): Saved;
	parse(record: PlainRecord): object | null;
	/** Where it isn't the object itself that goes into the file. */
	getSaved?(object: object): Saved;
	/** Neither saved nor copied. */
	notKept?: string[];
	/** Whose changes have tests of their own, or that can't all be changed at once. */
	fixed?: string[];
}

const box = () => MeshBuilder.CreateBox("box", { size: 2 }, scene);
/**
 * Expected to stay unchanged by `changeValues`, but still compared after parsing and copying,
 * unlike the names in `notKept`.
 */
const partsOfMeshes = ["morphTargetManager", "skeleton", "subMeshes"];
const usersKeys = ["keysDown", "keysDownward", "keysLeft", "keysRight", "keysUp", "keysUpward"];
/** One at a time is on. */
const otherFilters = [
	"useBlurCloseExponentialShadowMap",
	"useBlurExponentialShadowMap",
	"useCloseExponentialShadowMap",
	"useContactHardeningShadow",
	"useExponentialShadowMap",
	"usePercentageCloserFiltering",
];
const texture = () => new Texture("/assets/wood.png", scene);
/**
 * Parsing starts at the base class, so the record itself has to lead to `SpotLight` or another
 * subclass.
 */
const parseLight = (record: PlainRecord) => Light.Parse(record, scene);
const parseCamera = (record: PlainRecord) => Camera.Parse(record, scene);
const parseMaterial = (record: PlainRecord) => Material.Parse(record, scene);
const parseTexture = (record: PlainRecord) => Texture.Parse(record, scene);

/**
 * The keys serve only as titles of the tests; the class that is tested comes from `make`.
 */
const kinds: Record<string, Kind> = {
	TransformNode: {
		make: () => new TransformNode("a", scene),
		parse: (record) => TransformNode.Parse(record, scene),
	},
	Mesh: { make: () => box(), parse: (record) => Mesh.Parse(record, scene), fixed: partsOfMeshes },
	InstancedMesh: {
		make: () => box().createInstance("a"),
		// An instance is saved within the record of its source mesh. So that mesh is serialized,
		// and the parsed counterpart is the first of the new mesh's `instances`.
		getSaved: (object) => (object as InstancedMesh).sourceMesh,
		parse: (record) => Mesh.Parse(record, scene).instances[0]!,
		fixed: partsOfMeshes,
		notKept: ["overlayAlpha", "overlayColor", "renderOverlay"],
	},
	GroundMesh: {
		make: () => MeshBuilder.CreateGround("a", { width: 2, height: 2, subdivisions: 2 }, scene),
		// For the constructors to match, `Mesh.Parse` has to return the class that `CreateGround`
		// gives.
		parse: (record) => Mesh.Parse(record, scene),
		fixed: partsOfMeshes,
	},
	LinesMesh: {
		make: () => MeshBuilder.CreateLines("a", { points: [Vector3.Zero(), Vector3.Up()] }, scene),
		parse: (record) => Mesh.Parse(record, scene),
		fixed: partsOfMeshes,
	},
	PointLight: { make: () => new PointLight("a", new Vector3(1, 2, 3), scene), parse: parseLight },
	DirectionalLight: { make: () => new DirectionalLight("a", new Vector3(0, -1, 0), scene), parse: parseLight },
	SpotLight: { make: () => new SpotLight("a", new Vector3(1, 2, 3), new Vector3(0, -1, 0), 1, 2, scene), parse: parseLight },
	HemisphericLight: { make: () => new HemisphericLight("a", new Vector3(0, 1, 0), scene), parse: parseLight },
	ClusteredLightContainer: { make: () => new ClusteredLightContainer("a", [], scene), parse: parseLight },
	FreeCamera: {
		make: () => new FreeCamera("a", Vector3.One(), scene),
		parse: parseCamera,
		fixed: [...usersKeys, "postProcesses"],
		notKept: ["target"],
	},
	UniversalCamera: {
		make: () => new UniversalCamera("a", Vector3.One(), scene),
		parse: parseCamera,
		fixed: [...usersKeys, "postProcesses"],
		notKept: ["target"],
	},
	ArcRotateCamera: { make: () => new ArcRotateCamera("a", 1, 1, 5, Vector3.Zero(), scene), parse: parseCamera, fixed: ["postProcesses"] },
	StandardMaterial: { make: () => new StandardMaterial("a", scene), parse: parseMaterial },
	PBRMaterial: {
		make: () => new PBRMaterial("a", scene),
		parse: parseMaterial,
		fixed: ["debugPlugin", "useAlphaFromAlbedoTexture", "useAlphaFromDiffuseTexture"],
	},
	ShaderMaterial: {
		make: () => new ShaderMaterial("a", scene, { fragmentSource: "x" }, { uniforms: ["time"] }),
		parse: parseMaterial,
		fixed: ["options", "shader", "uniforms"],
	},
	MultiMaterial: {
		// One slot holds a material and one is null, so both cases go through the record and the
		// copy.
		make: () => Object.assign(new MultiMaterial("a", scene), { subMaterials: [new PBRMaterial("b", scene), null] }),
		parse: parseMaterial,
		fixed: ["subMaterials"],
	},
	Texture: { make: texture, parse: parseTexture, fixed: ["mimeType", "url"] },
	CubeTexture: { make: () => new CubeTexture("/sky.env", scene), parse: parseTexture, fixed: ["url"] },
	HDRCubeTexture: { make: () => new HDRCubeTexture("/sky.hdr", scene, 256), parse: parseTexture, fixed: ["url"] },
	ColorGradingTexture: { make: () => new ColorGradingTexture("/warm.3dl", scene), parse: parseTexture, fixed: ["url"] },
	ShadowGenerator: {
		// A generator needs a light, so each call also creates one in the scene.
		make: () => new ShadowGenerator(512, new DirectionalLight("a", Vector3.Up(), scene)),
		parse: (record) => ShadowGenerator.Parse(record, scene),
		fixed: otherFilters,
	},
	CascadedShadowGenerator: {
		make: () => new CascadedShadowGenerator(512, new DirectionalLight("a", Vector3.Up(), scene)),
		parse: (record) => CascadedShadowGenerator.Parse(record, scene),
		fixed: otherFilters,
	},
	Skeleton: { make: () => new Skeleton("a", "a", scene), parse: (record) => Skeleton.Parse(record, scene), fixed: ["bones"] },
	MorphTarget: {
		make: () => MorphTarget.FromMesh(box(), "a"),
		parse: (record) => MorphTarget.Parse(record, scene),
		fixed: ["tangents", "uv2s"],
	},
	MorphTargetManager: { make: () => new MorphTargetManager(scene), parse: (record) => MorphTargetManager.Parse(record, scene) },
	AnimationGroup: {
		make: () => new AnimationGroup("a", scene),
		parse: (record) => AnimationGroup.Parse(record, scene),
		fixed: ["targetedAnimations"],
	},
	ParticleSystem: {
		make: () => new ParticleSystem("a", 100, scene),
		parse: (record) => ParticleSystem.Parse(record, scene),
		fixed: ["emitter", "onSizeAtCreation"],
		notKept: ["isNodeGenerated"],
	},
	GPUParticleSystem: {
		make: () => new GPUParticleSystem("a", 100, scene),
		parse: (record) => GPUParticleSystem.Parse(record, scene),
		fixed: ["emitter"],
		notKept: ["isNodeGenerated"],
	},
	Animation: {
		make: () => new Animation("a", "position.x", 30, Animation.ANIMATIONTYPE_FLOAT),
		parse: (record) => Animation.Parse(record),
		fixed: ["events", "targetProperty"],
	},
};

const without = (shown: Record<string, unknown>, names: string[]) =>
	Object.fromEntries(Object.entries(shown).filter(([name]) => !names.includes(name)));

describe.each(Object.entries(kinds))("%s", (_name, { make, parse, getSaved, notKept = [], fixed = [] }) => {
	const makeChanged = () => {
		const object = make();
		changeValues(object, scene);
		// Set after `changeValues`, so that this number is the one that holds. It is below 2 ** 53
		// (about 9.007e15), so JSON gives it back exactly, while a conversion to 32 bits would
		// alter it.
		if ("uniqueId" in object) {
			object.uniqueId = 1_797_964_837_591_123; // larger than 32 bits
		}
		return object;
	};

	test("has no value here that it has by itself", () => {
		// Two separate objects are compared, so the names in `identity` say nothing about
		// `changeValues` and are skipped. Values can be nested, hence the comparison as JSON text.
		const [before, after] = [showValues(make()), showValues(makeChanged())];
		const same = Object.keys(after).filter(
			(name) => !identity.includes(name) && JSON.stringify(after[name]) === JSON.stringify(before[name]),
		);
		// `same` keeps the order in which `showValues` lists the fields, so with several names
		// this relies on that order being alphabetical.
		expect(same).toEqual([...fixed].sort());
	});

	// Keeps the names in `identity`, which a parsed object must share with the original.
	const compared = (object: object) => without(showValues(object), notKept);

	test("comes back from its record as it was", () => {
		const object = makeChanged();
		// The detour through JSON text leaves nothing in the record but what a file can hold:
		// members that are `undefined` vanish, and a typed array would become a plain object.
		const parsed = parse(JSON.parse(JSON.stringify((getSaved?.(object) ?? object).serialize())))!;
		expect(parsed.constructor).toBe(object.constructor);
		expect(compared(parsed)).toEqual(compared(object));
	});

	test("has copies like itself", () => {
		const object = makeChanged();
		const clone = object.clone ? object.clone("copy", undefined as never)! : object;
		expect(clone.constructor).toBe(object.constructor);
		// The copy is given another name, so `identity` is left out on both sides.
		expect(without(compared(clone), identity)).toEqual(without(compared(object), identity));
	});
});

test("a scene's own values come back from its file", async () => {
	// Without this change, the defaults of the second scene would match even if the file held none
	// of the values.
	changeValues(scene, scene);
	const text = JSON.stringify(await SceneSerializer.SerializeAsync(scene));
	// Replaced only after serializing: from here on a read gives the bytes of this file, whatever
	// path is asked for.
	FileReading.read = async () => new TextEncoder().encode(text).buffer as ArrayBuffer;
	const second = new Scene(new NullEngine());
	await AppendSceneAsync("/game/level.korvale", second);
	expect(showSceneValues(second)).toEqual(showSceneValues(scene));
});
