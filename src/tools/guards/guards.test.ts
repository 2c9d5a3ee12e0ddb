/*
 * Checks the guards against one table, which maps a reported class name to the guards that accept
 * it. Fakes with nothing but a `getClassName` go through the whole table, then real engine objects
 * confirm that the engine reports such names. Guards that look at more than the object's own class
 * name get checks of their own.
 */
import * as korvale from "korvale";
import { expect, test } from "vitest";
import * as material from "./material.ts";
import * as math from "./math.ts";
import * as nodes from "./nodes.ts";
import * as particles from "./particles.ts";
import * as scene from "./scene.ts";
import * as shadows from "./shadows.ts";
import * as sound from "./sound.ts";
import * as sprites from "./sprites.ts";
import * as texture from "./texture.ts";

/**
 * Left out because it tests with `instanceof`: a fake that merely reports a name can't pass it, so
 * no entry of the table could list it.
 */
const { isColorGradingTexture: _, ...namedTextures } = texture;
/**
 * Spreading the modules keeps each guard under its export name, which is what the table lists. A
 * guard newly exported from one of these modules joins without a change here.
 */
const guards: Record<string, (value: unknown) => boolean> = {
	...material,
	...math,
	...nodes,
	...particles,
	...scene,
	...shadows,
	...sound,
	...sprites,
	...namedTextures,
};

/** Every class name that the engine and the editor's own kinds report → what the editor takes it for. */
const kinds: Record<string, string> = {
	StandardMaterial: "isStandardMaterial",
	PBRMaterial: "isPBRMaterial",
	NodeMaterial: "isNodeMaterial",
	MultiMaterial: "isMultiMaterial",
	ShaderMaterial: "",
	Vector2: "isVector2",
	Vector3: "isVector3",
	Vector4: "",
	Quaternion: "isQuaternion",
	Color3: "isColor3",
	Color4: "isColor4",
	Mesh: "isAbstractMesh isMesh isNode",
	LineMesh: "isAbstractMesh isNode",
	GroundMesh: "isAbstractMesh isGroundMesh isMesh isNode",
	InstancedMesh: "isAbstractMesh isInstancedMesh isNode",
	GaussianSplattingMesh: "isAbstractMesh isAnyGaussianSplattingMesh isGaussianSplattingMesh isMesh isNode",
	GaussianSplattingMeshBase: "isAbstractMesh isMesh isNode",
	GaussianSplattingPartProxyMesh: "isAbstractMesh isAnyGaussianSplattingMesh isGaussianSplattingPartProxyMesh isNode",
	NodeParticleSystemSetMesh: "isAbstractMesh isNode isNodeParticleSystemSetMesh",
	CollisionMesh: "isCollisionMesh",
	Bone: "isBone",
	Skeleton: "isSkeleton",
	Node: "",
	TransformNode: "isAnyTransformNode isNode isTransformNode",
	SceneLinkNode: "isAnyTransformNode isNode isSceneLinkNode",
	SoundNode: "isAnyTransformNode isNode isSoundNode",
	SpriteMapNode: "isAnyTransformNode isNode isSpriteMapNode",
	SpriteManagerNode: "isAnyTransformNode isNode isSpriteManagerNode",
	Camera: "isCamera isNode",
	TargetCamera: "isCamera isNode",
	FreeCamera: "isCamera isFreeCamera isNode",
	UniversalCamera: "isCamera isFreeCamera isNode",
	ArcRotateCamera: "isArcRotateCamera isCamera isNode",
	EditorCamera: "isCamera isEditorCamera isNode",
	Light: "isLight isNode",
	PointLight: "isLight isNode isPointLight",
	SpotLight: "isLight isNode isSpotLight",
	DirectionalLight: "isDirectionalLight isLight isNode",
	HemisphericLight: "isHemisphericLight isLight isNode",
	ClusteredLightContainer: "isClusteredLightContainer",
	ParticleSystem: "isAnyParticleSystem isParticleSystem",
	GPUParticleSystem: "isAnyParticleSystem isGPUParticleSystem",
	Scene: "isScene",
	ShadowGenerator: "isShadowGenerator",
	CascadedShadowGenerator: "isCascadedShadowGenerator",
	Sprite: "isSprite",
	Texture: "isTexture",
	CubeTexture: "isCubeTexture",
	HDRCubeTexture: "isHDRCubeTexture",
	AdvancedDynamicTexture: "isAdvancedDynamicTexture",
	AnimationGroup: "",
};

/**
 * The names of the guards that accept a value, sorted so that the order of the modules doesn't
 * matter. Entries of the table must therefore be in alphabetical order: a GroundMesh gives
 * "isAbstractMesh isGroundMesh isMesh isNode". If no guard accepts the value, the result is empty.
 */
const answering = (value: unknown) =>
	Object.keys(guards)
		.filter((name) => guards[name]!(value))
		.sort()
		.join(" ");

// The whole string must match, so a guard that accepts too much fails here just like one that
// accepts too little.
test.each(Object.entries(kinds))("%s: %s", (className, expected) => {
	// The fake InstancedMesh has no `sourceMesh`; `isCollisionInstancedMesh` has to answer false
	// for it rather than throw.
	expect(answering({ getClassName: () => className })).toBe(expected);
});

// Fails when a guard is exported but no entry of the table names it.
test("every guard knows a kind", () => {
	// Entries without guards split into one empty string, which does no harm here because no guard
	// has that name.
	const known = new Set(Object.values(kinds).flatMap((names) => names.split(" ")));
	// The one exception needs a `sourceMesh` to say yes, and the table's fakes have none.
	expect(Object.keys(guards).filter((name) => !known.has(name))).toEqual(["isCollisionInstancedMesh"]);
});

test("an instance is a collision mesh's by its source", () => {
	// Both fakes report "InstancedMesh" themselves, so the class name of the source alone decides.
	const instanceOf = (className: string) => ({ getClassName: () => "InstancedMesh", sourceMesh: { getClassName: () => className } });
	expect(nodes.isCollisionInstancedMesh(instanceOf("CollisionMesh"))).toBe(true);
	expect(nodes.isCollisionInstancedMesh(instanceOf("Mesh"))).toBe(false);
});

// The last value has a `getClassName` that is a string: guards must check that it is a function
// before they call it.
test.each([[undefined], [null], [1], ["Mesh"], [{}], [{ getClassName: "Mesh" }]])("%j is of no kind", (value) => {
	expect(answering(value)).toBe("");
});

// The fakes would still pass if the engine renamed a class, so this test asks real objects.
test("the engine's objects report these names", () => {
	const { MeshBuilder, Vector3 } = korvale;
	const scene = new korvale.Scene(new korvale.NullEngine());
	const box = MeshBuilder.CreateBox("box", {}, scene);
	// Each key must be a class name from `kinds`, because the expected answer is looked up by it.
	// A key without an entry there would expect undefined and fail.
	const objects = {
		Mesh: box,
		GroundMesh: MeshBuilder.CreateGround("ground", {}, scene),
		LineMesh: MeshBuilder.CreateLines("lines", { points: [Vector3.Zero(), Vector3.One()] }, scene),
		InstancedMesh: box.createInstance("copy"),
		TransformNode: new korvale.TransformNode("node", scene),
		FreeCamera: new korvale.FreeCamera("free", Vector3.Zero(), scene),
		UniversalCamera: new korvale.UniversalCamera("universal", Vector3.Zero(), scene),
		ArcRotateCamera: new korvale.ArcRotateCamera("orbit", 0, 0, 1, Vector3.Zero(), scene),
		PointLight: new korvale.PointLight("point", Vector3.Zero(), scene),
		SpotLight: new korvale.SpotLight("spot", Vector3.Zero(), Vector3.Up(), 1, 1, scene),
		DirectionalLight: new korvale.DirectionalLight("sun", Vector3.Up(), scene),
		HemisphericLight: new korvale.HemisphericLight("sky", Vector3.Up(), scene),
		ClusteredLightContainer: new korvale.ClusteredLightContainer("container", [], scene),
		StandardMaterial: new korvale.StandardMaterial("standard", scene),
		PBRMaterial: new korvale.PBRMaterial("pbr", scene),
		MultiMaterial: new korvale.MultiMaterial("multi", scene),
		Skeleton: new korvale.Skeleton("skeleton", "skeleton", scene),
		Texture: new korvale.Texture(null, scene),
		Scene: scene,
		Color4: new korvale.Color4(),
	};
	// Compared as one object, so that a failure shows all differing classes at once.
	const found = Object.fromEntries(Object.entries(objects).map(([name, object]) => [name, answering(object)]));
	expect(found).toEqual(Object.fromEntries(Object.keys(objects).map((name) => [name, kinds[name]])));
	// This guard needs a real instance, and a plain Texture must not pass it.
	expect(texture.isColorGradingTexture(new korvale.ColorGradingTexture("/colours.3dl", scene))).toBe(true);
	expect(texture.isColorGradingTexture(objects.Texture)).toBe(false);
});
