/*
 * Checks that moving a model's mirror from its root into its data leaves what can be seen alone.
 * Each case loads or builds a model in a fresh scene, records with `look` what is visible at four
 * moments, converts the model in place and records again. `look` works out the vertices on the CPU
 * through `listPositions`, so no picture has to be drawn. A second check compares the winding of
 * the faces, because positions alone wouldn't reveal triangles that are inside out.
 */
import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import {
	type AbstractMesh,
	Animation,
	AnimationGroup,
	AssetContainer,
	type Camera,
	FileReading,
	FreeCamera,
	LoadAssetContainerAsync,
	Matrix,
	Mesh,
	MeshBuilder,
	type Node,
	NullEngine,
	PBRMaterial,
	Quaternion,
	Scene,
	SpotLight,
	TransformNode,
	Vector3,
} from "korvale";
import "korvale-loaders";
import { afterEach, beforeEach, expect, test } from "vitest";
import { convertGltfToLeftHanded } from "./convert.ts";

let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
});

// `FileReading.read` is global state, so the override has to go along with the engine.
afterEach(() => {
	scene.getEngine().dispose();
	FileReading.read = null;
});

const fixture = (name: string) => fileURLToPath(new URL(`../../../packages/korvale-loaders/src/fixtures/${name}`, import.meta.url));

/** Positions of all vertices in the world as they are drawn: morphed, skinned, and once for each thin instance. */
function listPositions(mesh: Mesh): number[][] {
	const positions = mesh.getVerticesData("position") ?? new Float32Array();
	// `positions` changes with every target, so each offset is measured from this unchanged copy.
	// With a base of 1, shapes of 3 and 5 and influences of 0.5 and 0.25, the result is 1 + 1 + 1
	// = 3.
	const base = positions.slice();
	const manager = mesh.morphTargetManager;
	for (let index = 0; index < (manager?.numTargets ?? 0); index++) {
		const { influence, positions: shape } = manager!.getTarget(index);
		base.forEach((value, at) => {
			positions[at]! += influence * (shape![at]! - value);
		});
	}
	mesh.skeleton?.prepare(true);
	const skin = mesh.skeleton?.getTransformMatrices(mesh);
	const [joints, weights] = [mesh.getVerticesData("matricesIndices"), mesh.getVerticesData("matricesWeights")];
	const copies = mesh.hasThinInstances ? mesh.thinInstanceGetWorldMatrices() : [new Matrix()];
	return copies.flatMap((copy) =>
		Array.from({ length: positions.length / 3 }, (_, vertex) => {
			let position = Vector3.FromArray(positions, vertex * 3);
			if (skin && joints && weights) {
				const parts = [0, 1, 2, 3].map((part) => {
					// A matrix takes 16 numbers, so joint 2 starts at number 32.
					const matrix = Matrix.FromArray(skin, joints[vertex * 4 + part]! * 16);
					return Vector3.TransformPoint(position, matrix).scale(weights[vertex * 4 + part]!);
				});
				position = parts.reduce((sum, part) => sum.add(part));
			}
			// The copy's matrix comes before the mesh's, because thin instances are placed within
			// their mesh.
			return Vector3.TransformPoint(Vector3.TransformPoint(position, copy), mesh.getWorldMatrix()).asArray();
		}),
	);
}

/** All that can be seen, at a moment of the animations. */
function look({ meshes, lights, cameras, animationGroups }: AssetContainer, moment: number) {
	for (const group of animationGroups) {
		// A moment is a fraction of the group's range: 0.35 of a range from 0 to 10 is frame 3.5.
		group.goToFrame(group.from + (group.to - group.from) * moment);
	}
	const shining = lights.filter((light): light is SpotLight => "direction" in light);
	// One flat list in a fixed order, so that before and after can be compared by index.
	return [
		...meshes.flatMap((mesh) => (mesh.isAnInstance ? [mesh.getAbsolutePosition().asArray()] : listPositions(mesh as Mesh))),
		...shining.map((light) => Vector3.TransformDirection(light.direction, light.parent!.getWorldMatrix()).normalize().asArray()),
		...shining.map((light) => Vector3.TransformPoint(light.position, light.parent!.getWorldMatrix()).asArray()),
		...cameras.map((camera: Camera) => camera.getWorldMatrix().asArray()),
	].flat();
}

/** Nested, turned and unevenly scaled, with geometry, material and animation that two objects share. */
async function buildGroup(): Promise<AssetContainer> {
	const loaded = new AssetContainer(scene);
	const root = new TransformNode("root", scene);
	root.scaling.z = -1;
	const arm = new TransformNode("arm", scene);
	arm.parent = root;
	arm.position.set(1, 2, 3);
	arm.rotation.set(0.4, -0.7, 1.1);
	arm.scaling.set(1, 2, 0.5);
	const first = MeshBuilder.CreateCylinder("first", { diameterTop: 0.3, tessellation: 5 }, scene);
	first.parent = arm;
	first.position.set(-2, 0.5, 1);
	first.rotationQuaternion = Quaternion.FromEulerAngles(0.2, 0.9, -0.3);
	first.material = new PBRMaterial("shared", scene);
	// A numeric side makes the material, not the mesh, carry the winding order. `second` uses the
	// same material, so one flip for each mesh would cancel out.
	first.material.sideOrientation = 0;
	first.thinInstanceAdd([Matrix.Translation(1, 2, 3), Matrix.FromQuaternion(Quaternion.FromEulerAngles(1, 2, 3))]);
	const second = new Mesh("second", scene);
	first.geometry!.applyToMesh(second);
	second.material = first.material;
	second.parent = root;
	// Euler angles here and a quaternion on `first`, so both kinds of rotation are converted.
	second.rotation.set(1, 1, 1);
	// As two meshes may use the same part of a file, the second from its middle on.
	const memory = Float32Array.from({ length: 15 }, (_, at) => Math.sin(at));
	// The views cover elements 0 to 8 and 6 to 14. Mirrored in place one after the other, elements
	// 6 to 8 would pass through the mirror twice.
	for (const start of [0, 6]) {
		const part = new Mesh(`from ${start}`, scene);
		part.setVerticesData("position", memory.subarray(start, start + 9));
		part.parent = arm;
		loaded.meshes.push(part);
	}
	const lamp = new SpotLight("lamp", new Vector3(1, 2, 3), new Vector3(0.3, -1, 0.5), 1, 1, scene);
	lamp.parent = arm;
	const camera = new FreeCamera("camera", new Vector3(0, 1, -4), scene);
	camera.rotation.set(0.3, 0.5, 0.1);
	camera.parent = arm;

	const group = new AnimationGroup("moves", scene);
	const keys = (name: string, property: string, type: number, values: unknown[], tangent?: unknown) => {
		const animation = new Animation(name, property, 30, type);
		// One tangent object serves both sides of every key, so a mirror that changed it in place
		// would hit it four times for two keys.
		animation.setKeys(
			values.map((value, index) => ({ frame: index * 10, value, ...(tangent ? { inTangent: tangent, outTangent: tangent } : {}) })),
		);
		return animation;
	};
	const shared = keys("sway", "rotation", 1, [new Vector3(0.1, 0.2, 0.3), new Vector3(2, -1, 1)], new Vector3(0.1, 0, -0.2));
	// Two targets share this animation, but its keys may be mirrored only once.
	group.addTargetedAnimation(shared, arm);
	group.addTargetedAnimation(shared, second);
	group.addTargetedAnimation(keys("lift", "position.z", 0, [0, 5]), arm);
	group.addTargetedAnimation(keys("go", "position", 1, [Vector3.Zero(), new Vector3(1, 2, 3)], new Vector3(0.5, 0.5, 0.5)), second);
	loaded.meshes.push(first, second);
	loaded.transformNodes.push(root, arm);
	loaded.lights.push(lamp);
	loaded.cameras.push(camera);
	loaded.animationGroups.push(group);
	return loaded;
}

/**
 * Functions rather than models, because this table is made before `beforeEach` has created a
 * scene.
 */
const models: [name: string, load: () => Promise<AssetContainer>][] = [
	["a skin", () => LoadAssetContainerAsync(fixture("simple-skin.gltf"), scene)],
	["morph targets", () => LoadAssetContainerAsync(fixture("AnimatedMorphCube.gltf"), scene)],
	["lamps", () => LoadAssetContainerAsync(fixture("lamps.gltf"), scene)],
	["nested nodes that share things", buildGroup],
];
const turns = { "as it is": 0, "turned by a quarter": Math.PI / 2, "turned by a half": Math.PI };

test.each(models.flatMap(([name, load]) => Object.entries(turns).map(([turn, angle]) => ({ name, turn, angle, load }))))(
	"$name: nothing moves, and nothing is mirrored, with the root $turn",
	async ({ angle, load }) => {
		const loaded = await load();
		const root = [...loaded.meshes, ...loaded.transformNodes].find(({ parent }) => !parent)!;
		// The large scale makes small errors stand out against the fixed tolerance below, and
		// shows whether the root keeps its size when it loses its sign.
		root.scaling.scaleInPlace(100);
		root.rotationQuaternion = Quaternion.FromEulerAngles(0, angle, 0);
		const moments = [0, 0.35, 0.8, 1];
		// Has to be recorded now, as the conversion changes `loaded` itself.
		const before = moments.map((moment) => look(loaded, moment));
		// `<` binds tighter than `!==`, so this is true when exactly one of the two flips applies.
		// Plain faces under a negative determinant give true, and so do reversed faces under a
		// positive one after the conversion.
		const sides = loaded.meshes.map((mesh) => mesh.hasReversedFaces !== mesh.getWorldMatrix().determinant() < 0);

		convertGltfToLeftHanded(loaded);

		for (const [index, moment] of moments.entries()) {
			const after = look(loaded, moment);
			// The comparison below walks `after`, so without this check a list that had lost
			// numbers at its end could pass.
			expect(after.length).toBe(before[index]!.length);
			const farthest = Math.max(...after.map((value, at) => Math.abs(value - before[index]![at]!)));
			expect(farthest).toBeLessThan(0.001);
		}
		const nodes: Node[] = [...loaded.meshes, ...loaded.transformNodes];
		// Comparing names instead of a count lets a failure tell which nodes are still mirrored or
		// flattened.
		expect(nodes.filter((node) => node.getWorldMatrix().determinant() <= 0).map(({ name }) => name)).toEqual([]);
		const isDrawn = (mesh: AbstractMesh) => mesh.getTotalVertices() > 0;
		const sidesAfter = loaded.meshes.map((mesh) => mesh.hasReversedFaces !== mesh.getWorldMatrix().determinant() < 0);
		// Meshes without vertices show no faces, so their sides don't matter.
		expect(sidesAfter.filter((_, at) => isDrawn(loaded.meshes[at]!))).toEqual(sides.filter((_, at) => isDrawn(loaded.meshes[at]!)));
	},
);
