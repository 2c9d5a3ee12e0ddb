/*
 * Loads generated characters, computes the ragdoll template from them and checks it both as
 * configuration entries and as bodies in a running physics scene. `load` supplies the container,
 * `measure` builds a `Ragdoll` from the template and returns it with its vertical extent, and the
 * fall tests render frame by frame while `getGap` and `getExcess` read the joints. Order matters:
 * the template is computed in the rest pose, then physics is enabled on the scene, and `fall`
 * precedes the frames that are judged.
 */
import {
	type AssetContainer,
	deformPositions,
	FileReading,
	getMixamoBoneName,
	LoadAssetContainerAsync,
	MeshBuilder,
	NullEngine,
	PhysicsAggregate,
	type PhysicsBody,
	PhysicsShapeType,
	Ragdoll,
	type RagdollBodyConfiguration,
	type RagdollPart,
	Scene,
	startPhysics,
	TransformNode,
	Vector3,
} from "korvale";
import "korvale-loaders";
import { applyRagdollJointLimits } from "korvale-editor-tools";
import { afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { type CharacterOptions, makeCharacter } from "../../../../../tests/support/make-character.ts";
import { convertGltfToLeftHanded } from "../../../../loader/left-handed/convert.ts";
import { enablePhysics } from "../../../../tools/scene/physics.ts";
import { throwRagdoll } from "../throw-ragdoll.ts";
import { computeMixamoRagdollTemplate } from "./template.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

afterEach(() => {
	// `load` replaces this shared reader, which would otherwise still serve the last character to
	// a later test.
	FileReading.read = null;
});

/** As the editor's preview holds it: straight, under a node with the scale. */
async function load(options: CharacterOptions = {}, scale = 100): Promise<AssetContainer> {
	const scene = new Scene(new NullEngine());
	FileReading.read = async () => makeCharacter(options).slice().buffer as ArrayBuffer;
	const container = await LoadAssetContainerAsync("/human.glb", scene);
	container.addAllToScene();
	convertGltfToLeftHanded(container);
	const scaling = new TransformNode("scaling", scene);
	scaling.scaling.set(scale, scale, scale);
	for (const node of [...container.meshes, ...container.transformNodes]) {
		// Only roots are hung under the scale, since other nodes inherit it through their parents.
		// `scaling` must not become its own parent.
		node.parent ??= node === scaling ? null : scaling;
	}
	return container;
}

const describeEntries = (entries: RagdollBodyConfiguration[]) =>
	entries.map(({ name, bones, mass, min = "", max = "" }) => `${name} ${bones!.length}: ${mass} kg ${min}..${max}`);

/**
 * Masses are for one body, not for a pair: 33.04 kg for the trunk, 27.56 for both legs and 9.36
 * for both arms make 69.96, the default total of 70 but for rounding.
 */
const trunk = ["Pelvis 1: 11.09 kg ..", "Torso 1: 15.62 kg -60..25", "Head 1: 6.33 kg -50..40"];
const legs = ["Up Legs 2: 7.81 kg -25..110", "Legs 2: 3.63 kg -140..0", "Feet 2: 2.34 kg -40..20"];

// With the arms out, the right elbow has -140..0 where the left one has 0..140, so one entry can't
// serve both sides. The legs bend alike and stay merged in both cases.
test.each<[string, CharacterOptions, string[]]>([
	["whose arms hang", { armsDown: 90 }, [...trunk, "Arms 2: 2.34 kg -160..0", "Forearms 2: 2.34 kg 0..140", ...legs]],
	[
		"whose arms are out, so that its elbows bend about opposite axes",
		{},
		[
			...trunk,
			"Left Arm 1: 2.34 kg -80..70",
			"Left Forearm 1: 2.34 kg 0..140",
			...legs,
			"Right Arm 1: 2.34 kg -70..80",
			"Right Forearm 1: 2.34 kg -140..0",
		],
	],
])("a character %s", async (_, options, entries) => {
	expect(describeEntries(computeMixamoRagdollTemplate(await load(options))!.runtimeConfiguration)).toEqual(entries);
});

/** How far the bodies reach, compared with the character's own vertices: both from 0 to 183 cm high. */
function measure(container: AssetContainer) {
	const { runtimeConfiguration, rootNode, skeleton } = computeMixamoRagdollTemplate(container)!;
	const ragdoll = new Ragdoll(skeleton, rootNode, runtimeConfiguration);
	const heights = ragdoll.parts.flatMap(({ aggregate }) => {
		// Takes the box's Y size as vertical, whatever its rotation, so the result is meant for a
		// standing character: a centre at 100 with a size of 40 reaches from 80 to 120.
		const half = aggregate.shape.parameters.size!.y / 2;
		const { y } = aggregate.transformNode.position;
		return [y - half, y + half];
	});
	return { ragdoll, entries: runtimeConfiguration, low: Math.min(...heights), high: Math.max(...heights) };
}

/** From top to toe, as the skin is drawn. */
function measureHeight({ meshes }: AssetContainer): number {
	const heights = meshes.flatMap((mesh) => {
		const positions = mesh.skeleton?.bones.length ? deformPositions(mesh, true, false)! : new Float32Array();
		const world = mesh.computeWorldMatrix(true);
		return Array.from(
			{ length: positions.length / 3 },
			(_, index) => Vector3.TransformPoint(Vector3.FromArray(positions, index * 3), world).y,
		);
	});
	// Spreading one argument per vertex into `Math.max` could exceed the engine's limit with a
	// dense mesh. Without a start value, `reduce` throws if no mesh is skinned.
	return heights.reduce((most, y) => Math.max(most, y)) - heights.reduce((least, y) => Math.min(least, y));
}

describe.each<[string, CharacterOptions]>([
	["plain", {}],
	["with prefixes", { prefix: "mixamorig:" }],
	["with numbered prefixes, whose arms hang half down", { prefix: "mixamorig7_", armsDown: 45 }],
	["with a name before each bone", { prefix: "Armature:", armsDown: 45 }],
	["with a bone above the hips", { hasExtraRoot: true }],
	["under a turned and scaled armature", { hasArmature: true, armsDown: 45 }],
	["with a helmet", { hasHelmet: true }],
	["dense", { subdivisions: 40 }],
])("on a character %s", (_, options) => {
	beforeAll(startPhysics);

	test.each([1, 100, 250].flatMap((scale) => [true, false].map((isLinked) => ({ scale, isLinked }))))(
		"the boxes lie on a character, which keeps its size when it falls: $scale, with nodes for its bones: $isLinked",
		async ({ scale, isLinked }) => {
			const container = await load(options, scale);
			if (!isLinked) {
				// Has to happen before `measure`, which computes the template: without a node at
				// the root joint, `getRagdollRootNode` falls back to the mesh that uses the
				// skeleton.
				for (const bone of container.skeletons.flatMap(({ bones }) => bones)) {
					bone.linkTransformNode(null);
				}
			}
			const { ragdoll, entries, low, high } = measure(container);
			expect(entries.map(({ name }) => name!.replace(/^(Left|Right) /, "")).slice(0, 3)).toEqual(["Pelvis", "Torso", "Head"]);
			// Pelvis, torso and head plus five pairs, 3 + 2 * 5, whether or not the entries of a
			// pair were merged.
			expect(ragdoll.parts).toHaveLength(13);
			expect(low / scale).toBeCloseTo(0.01, 1);
			// Zero digits accept a difference below 0.5, one digit below 0.05, two below 0.005.
			// Division by the scale lets the same numbers serve all three sizes.
			expect(high / scale).toBeCloseTo(options.hasHelmet ? 2 : 1.86, 0);
			const getPosition = (name: string) =>
				ragdoll.parts.find(({ bone }) => getMixamoBoneName(bone.name) === name)!.aggregate.transformNode.position;
			expect(getPosition("leftleg").x / scale).toBeCloseTo(0.1, 2);
			expect(getPosition("leftleg").y / scale).toBeCloseTo(0.32, 2);
			expect(getPosition("hips").y / scale).toBeCloseTo(1, 1);

			const scene = ragdoll.skeleton.getScene();
			enablePhysics(scene);
			scene.useConstantAnimationDeltaTime = true;
			// Measured before the fall, because the first frame after it already moves the bones
			// with the bodies. A scale applied twice or lost on that way would show in the ratio.
			const standing = measureHeight(container);
			ragdoll.fall();
			scene.render();
			expect(measureHeight(container) / standing).toBeCloseTo(1, 2);
			scene.dispose();
		},
	);
});

test("of two skeletons the one with the known names is taken", async () => {
	const { ragdoll } = measure(await load({ hasSecondSkeleton: true }));
	expect([ragdoll.skeleton.name, ragdoll.parts.length]).toEqual(["Skeleton", 13]);
});

test("what hangs under the head's joint belongs to the head, and models without known names give nothing", async () => {
	const size = ({ entries }: ReturnType<typeof measure>) => entries.find(({ name }) => name === "Head")!.width!;
	expect(size(measure(await load({ hasHelmet: true })))).toBeGreaterThan(1.4 * size(measure(await load())));
	expect(computeMixamoRagdollTemplate(await load({ prefix: "x" }))).toBeNull();
	const container = await load();
	expect(computeMixamoRagdollTemplate(container)!.missing).toEqual([]);
	// The hips keep their name, so there is still a result, and only the body that has lost its
	// bone is reported.
	container.skeletons[0]!.bones.find(({ name }) => name.endsWith("LeftUpLeg"))!.name = "UpperLeg.L";
	expect(computeMixamoRagdollTemplate(container)!.missing).toEqual(["Left Up Leg"]);
});

test.each([
	["mixamorig:LeftUpLeg", "leftupleg"],
	["MIXAMORIG12_LeftUpLeg", "leftupleg"],
	["Armature:LeftUpLeg", "leftupleg"],
	["mixamorig2Spine", "spine"],
])("%s is %s", (name, key) => expect(getMixamoBoneName(name)).toBe(key));

describe("a fall", () => {
	beforeAll(startPhysics);

	test.each<[string, CharacterOptions, number]>([
		["with its arms out", {}, 100],
		["with hanging arms, under an armature", { armsDown: 90, hasArmature: true }, 100],
		["with a bone above the hips", { hasExtraRoot: true, armsDown: 45 }, 100],
		["that is large", { armsDown: 45 }, 250],
		["of two centimetres", { armsDown: 45 }, 1],
	])("a character %s keeps together and lies still", async (_, options, scale) => {
		const { ragdoll, entries } = measure(await load(options, scale));
		applyRagdollJointLimits(ragdoll, entries);
		const scene = ragdoll.skeleton.getScene();
		enablePhysics(scene);
		scene.useConstantAnimationDeltaTime = true;
		const ground = MeshBuilder.CreateBox("ground", { width: 10_000, height: 100, depth: 10_000 }, scene);
		ground.position.y = -50;
		new PhysicsAggregate(ground, PhysicsShapeType.BOX, { restitution: 0.5 });
		// The character has stood there for a moment.
		scene.render();
		scene.render();
		ragdoll.fall();
		// Seeded numbers make each run push alike. The count is that of the entries, not of the
		// bodies: hanging arms give 8 entries, so the first 8 of 13 bodies are pushed.
		throwRagdoll(ragdoll, entries.length, scale, makeNumbers(7));
		let [widest, stillFrames] = [0, 0];
		for (let frame = 0; frame < 600; frame++) {
			scene.render();
			// Keeps the largest gap of the whole fall, which may be wider on impact (below 6) than
			// at the end (below 2).
			widest = Math.max(widest, ...ragdoll.parts.map(getGap));
			const speeds = ragdoll.parts.map(({ aggregate }) => aggregate.body.getLinearVelocity().length());
			// Counts the latest unbroken run of slow frames. One body with a speed of 2 or more
			// resets it, so a positive count means that the last frame was still.
			stillFrames = Math.max(...speeds) < 2 ? stillFrames + 1 : 0;
		}
		expect(stillFrames).toBeGreaterThan(0);
		expect(widest).toBeLessThan(6);
		expect(Math.max(...ragdoll.parts.map(getGap))).toBeLessThan(2);
		expect(Math.max(...ragdoll.parts.map(getExcess))).toBeLessThan(10);
		const heights = ragdoll.parts.map(({ aggregate }) => aggregate.transformNode.position.y / scale);
		expect(Math.max(...heights)).toBeLessThan(0.7);
		// Undoes the division by the scale, so the tolerance is the same for all sizes. The
		// ground's top is at 0: its centre is at -50 and its height is 100.
		expect(Math.min(...heights) * scale).toBeGreaterThan(-0.1);
		const distances = ragdoll.parts.map(({ aggregate }) => Vector3.Distance(aggregate.transformNode.position, Vector3.Zero()) / scale);
		expect(Math.max(...distances)).toBeLessThan(3);
	});
});

/** How far the two ends of a joint stand apart. */
function getGap({ joint }: RagdollPart): number {
	if (!joint) {
		return 0;
	}
	// Each pivot is in the space of its own body. In the world both should be the same point,
	// which gives a gap of 0.
	const getPivot = ({ transformNode }: PhysicsBody, { pivot }: { pivot: Vector3 }) =>
		Vector3.TransformPoint(pivot, transformNode.computeWorldMatrix(true));
	return Vector3.Distance(getPivot(joint.parent, joint.inParent), getPivot(joint.child, joint.inChild));
}

/** How far a hinge is beyond its limits, in degrees. */
function getExcess({ joint }: RagdollPart): number {
	if (!joint?.limits) {
		return 0;
	}
	const rotation = joint.parent.transformNode.rotationQuaternion!.inverse().multiply(joint.child.transformNode.rotationQuaternion!);
	const { axis } = joint.inParent;
	// A turn by an angle about the hinge has the axis times the sine of half the angle as its
	// vector part, and the cosine as `w`. The projection onto the axis leaves out any turn about
	// other axes.
	const angle = 2 * Math.atan2(rotation.x * axis.x + rotation.y * axis.y + rotation.z * axis.z, rotation.w);
	// Opposite quaternions are the same rotation, so -30 degrees may arrive as 330. This brings
	// the angle back to -180..180, where it can be compared with the limits.
	const wrapped = Math.atan2(Math.sin(angle), Math.cos(angle));
	// Both differences are negative within the limits, which gives 0. With limits of 0..140
	// degrees, an angle of 145 gives 5. The limits are in radians until here.
	return (Math.max(0, joint.limits.min - wrapped, wrapped - joint.limits.max) * 180) / Math.PI;
}

/** The same ones each time. */
function makeNumbers(seed: number): () => number {
	// The seed must not be 0, since the state would then stay 0. The products stay below 2 ** 53,
	// so they are exact.
	let state = seed;
	return () => {
		state = (state * 16807) % 2147483647;
		return state / 2147483647;
	};
}
