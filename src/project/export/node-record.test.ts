/*
 * Exports nodes and whole scenes to real files in a temporary folder, loads them again and
 * compares the outcome with the objects that were built. The tests check which objects come along,
 * that references between them lead to the loaded copies, and that kinds of nodes with data of
 * their own survive the way there and back. The last test covers the record of a whole scene and
 * an export that can't be written. The folder and the project's path are shared by all tests, so
 * each one uses file names of its own.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
	Animation,
	AnimationGroup,
	Bone,
	DirectionalLight,
	FileReading,
	type Mesh,
	MeshBuilder,
	type Node,
	NodeParticleSystemSet,
	ParticleSystem,
	PBRMaterial,
	type PlainRecord,
	PointLight,
	ShadowGenerator,
	Skeleton,
	Sprite,
	TransformNode,
	Vector3,
} from "korvale";
import { WaterMaterial } from "korvale-materials";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { getCollisionMeshFor } from "../../kinds/mesh/collision.ts";
import { CollisionMesh } from "../../kinds/mesh/collision-mesh.ts";
import { NodeParticleSystemSetMesh } from "../../kinds/particles/node-particle-system-set-mesh.ts";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { SoundNode } from "../../kinds/sound/sound-node.ts";
import { SpriteManagerNode } from "../../kinds/sprites/sprite-manager-node.ts";
import { createTile, SpriteMapNode } from "../../kinds/sprites/sprite-map-node.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { exportNodeToPath } from "./korvale-files.ts";
import { createWholeRecord } from "./node-record.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "exports-"));
projectConfiguration.path = join(folder, "project.kvleditor");
// From here on the library reads from the disk, where the exports of these tests lie.
FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;

/**
 * Sorted, so that expectations don't depend on the order in which objects are created or loaded.
 */
const names = (objects: readonly { name: string }[]) => objects.map(({ name }) => name).sort();

/**
 * Gives the group one more target, which rises from 0 to 3 within 30 frames. The tests only look
 * at which targets come back.
 */
function move(group: AnimationGroup, target: object) {
	const animation = new Animation("up", "position.y", 30, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 30, value: 3 },
	]);
	group.addTargetedAnimation(animation, target);
}

test("an exported node comes back with all that it uses, once more and nothing else", async () => {
	const { editor, scene, lines } = createSceneEditor();
	const parent = new TransformNode("parent", scene);
	// This parent isn't exported. Its scaling has to end up in the robot, or the loaded copy would
	// be a hundred times smaller.
	parent.scaling.set(100, 100, 100);
	const robot = new TransformNode("robot", scene);
	robot.parent = parent;
	const body = MeshBuilder.CreateBox("body", {}, scene);
	body.parent = robot;
	body.material = new PBRMaterial("steel", scene);
	const skeleton = new Skeleton("bones", "bones", scene);
	const bone = new Bone("joint", skeleton);
	body.skeleton = skeleton;
	// It has no parent, so it isn't below the robot: only the level of detail of `body` brings it
	// along.
	const coarse = MeshBuilder.CreateBox("coarse body", {}, scene);
	body.addLODLevel(100, coarse);
	const stranger = MeshBuilder.CreateSphere("stranger", { segments: 3 }, scene);
	stranger.material = new PBRMaterial("stone", scene);
	// The instance is below the robot, but the mesh that it takes its vertices and material from
	// is not.
	const copy = stranger.createInstance("copy");
	copy.parent = robot;
	copy.position.x = 5;
	// Nothing uses this skeleton, so it must not be in the file.
	new Skeleton("other bones", "other bones", scene);
	const steam = new ParticleSystem("steam", 10, scene);
	steam.emitter = body;
	// Emitted from outside the robot, in contrast to the steam, and thus expected to stay behind.
	new ParticleSystem("smoke", 10, scene).emitter = stranger;
	const [walk, fall] = ["walk", "fall"].map((name) => new AnimationGroup(name, scene)) as [AnimationGroup, AnimationGroup];
	move(walk, bone);
	// One target within the exported node and one outside: the group is kept, but only with the
	// first. `fall` has only the outer one and is dropped.
	move(walk, stranger);
	move(fall, stranger);
	const sun = new DirectionalLight("sun", Vector3.Forward(), scene);
	// A light that lists the exported mesh among its shadow casters must not be drawn into the
	// export by that.
	new ShadowGenerator(64, sun).getShadowMap()!.renderList = [body, stranger];

	// The same id twice, once as a reference to an entity and once as plain text: only the former
	// may change when the node is loaded.
	const drive = (id: string) => [
		{ key: "drive.ts", enabled: true, values: { wheel: { type: "entity", value: id }, name: { type: "string", value: id } } },
	];
	robot.metadata = { scripts: [...drive(body.id), ...drive(stranger.id)] };

	// Exporting may not add, remove or reorder anything in the open scene.
	const before = [...scene.meshes, ...scene.particleSystems, ...scene.animationGroups];
	await exportNodeToPath(editor, robot, join(folder, "robot.korvale"));
	expect(lines).toEqual([`log: Node exported successfully to ${join(folder, "robot.korvale")}`]);
	expect([...scene.meshes, ...scene.particleSystems, ...scene.animationGroups]).toEqual(before);

	// Loaded into the scene that still holds the originals, so that mix-ups between them and the
	// copies would show.
	const loaded = (await loadImportedSceneFile(scene, join(folder, "robot.korvale"), editor))!;
	expect([names(loaded.meshes), names(loaded.transformNodes)]).toEqual([["body", "coarse body", "copy"], ["robot"]]);
	expect([names(loaded.materials), names(loaded.skeletons), names(loaded.particleSystems), names(loaded.animationGroups)]).toEqual([
		["steel", "stone"],
		["bones"],
		["steam"],
		["walk"],
	]);
	expect([loaded.lights, loaded.cameras]).toEqual([[], []]);
	const [root] = loaded.transformNodes;
	const [newBody, newCopy] = ["body", "copy"].map((name) => loaded.meshes.find((mesh) => mesh.name === name) as Mesh) as [Mesh, Mesh];
	expect(root!.scaling.asArray()).toEqual([100, 100, 100]);
	// The copy lies at 5 within a robot that is now scaled by 100 itself: 5 * 100 = 500.
	expect(newCopy.getAbsolutePosition().x).toBeCloseTo(500);
	// Without its source in the file, the instance has to come back as a mesh with vertices of its
	// own.
	expect([newCopy.getClassName(), newCopy.getTotalVertices()]).toEqual(["Mesh", stranger.getTotalVertices()]);
	// The wheel of the first script follows the body to its new id. The second names a mesh that
	// wasn't exported, so its id stays as it is.
	expect(root!.metadata!.scripts.map(({ values }: PlainRecord) => [values.wheel.value, values.name.value])).toEqual([
		[newBody.id, body.id],
		[stranger.id, stranger.id],
	]);
	expect(newBody.getLODLevels()[0]?.mesh).toBe(loaded.meshes.find(({ name }) => name === "coarse body"));
	// The skeleton is the one of the loaded body, so the animation moves the copy's bone and not
	// the original.
	expect(loaded.animationGroups[0]!.targetedAnimations.map(({ target }) => target)).toEqual([newBody.skeleton!.bones[0]]);
	expect(loaded.particleSystems[0]!.emitter).toBe(newBody);
	expect(newBody.material).not.toBe(body.material);
});

test("the shape in which an exported mesh collides is the chosen one in another scene, too", async () => {
	const { editor, scene } = createSceneEditor();
	const wall = MeshBuilder.CreateBox("wall", {}, scene);
	await new CollisionMesh("collider", scene, wall).setType("capsule", wall);
	await exportNodeToPath(editor, wall, join(folder, "wall.korvale"));
	const other = createSceneEditor();
	await loadImportedSceneFile(other.scene, join(folder, "wall.korvale"), other.editor);
	const { type, material } = getCollisionMeshFor(other.scene.getMeshByName("wall")!)!;
	// The collider's material has to belong to the scene it was loaded into, not to the one it
	// came from.
	expect([type, material?.getScene()]).toEqual(["capsule", other.scene]);
});

test("sounds, sprites, tiles, effects and reflections come back from an exported node and from an exported scene", async () => {
	const { editor, scene } = createSceneEditor();
	const group = new TransformNode("group", scene);
	const [sound, birds, meadow] = [new SoundNode("wind", scene), new SpriteManagerNode("birds", scene), new SpriteMapNode("meadow", scene)];
	const fire = new NodeParticleSystemSetMesh("fire", scene);
	const effect = new NodeParticleSystemSet("flames");
	effect.setToDefault();
	await fire.buildNodeParticleSystemSet(effect.serialize());
	const house = new SceneLinkNode("house", scene);
	house._relativePath = "assets/house.scene";
	// The box stands for the content of the linked scene.
	MeshBuilder.CreateBox("door", {}, scene).parent = house;
	for (const node of [sound, birds, meadow, fire, house]) {
		node.parent = group;
	}
	sound.soundRelativePath = "assets/wind.wav";
	birds.buildFromImageAbsolutePath("assets/birds.png");
	const crow = new Sprite("crow", birds.spriteManager!);
	crow.position.y = 7;
	// As a link has the sprites of its scene.
	birds.spriteManager!.parent = house;
	// The sprite manager hangs on the house, so the crow, at 0 and 7 in there, is seen at 300 and
	// 7. The loaded sprite must have that position itself.
	house.position.x = 300;
	crow.metadata = { scripts: [{ key: "fly.ts", enabled: true, values: { from: { type: "entity", value: birds.id } } }] };
	meadow.tiles = [createTile("grass")];
	const [pond, tree] = ["pond", "tree"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh];
	pond.parent = group;
	tree.parent = group;
	const water = new WaterMaterial("water", scene);
	// The water refers to the tree from within its material, a reference that must lead to the
	// loaded tree afterwards.
	water.addToRenderList(tree);
	pond.material = water;

	await exportNodeToPath(editor, group, join(folder, "group.korvale"));
	writeFileSync(join(folder, "whole.korvale"), JSON.stringify(await createWholeRecord(scene)));
	// Both ways of exporting have to pass the same checks, each in an editor and scene of its own.
	for (const name of ["group.korvale", "whole.korvale"]) {
		const other = createSceneEditor();
		const loaded = (await loadImportedSceneFile(other.scene, join(folder, name), other.editor))!;
		const find = (name: string) => [...loaded.transformNodes, ...loaded.meshes].find((node) => node.name === name) as unknown;
		expect(find("wind")).toMatchObject({ soundRelativePath: "assets/wind.wav" });
		const { id, spriteManager } = find("birds") as SpriteManagerNode;
		// Exactly one manager, the one that belongs to the node: the sprites must not be loaded a
		// second time beside it.
		expect(other.scene.spriteManagers).toEqual([spriteManager]);
		expect(spriteManager!.sprites[0]).toMatchObject({
			name: "crow",
			position: { x: 300, y: 7 },
			metadata: { scripts: [{ values: { from: { value: id } } }] },
		});
		expect(spriteManager!.sprites[0]!.uniqueId).not.toBe(crow.uniqueId);
		// The link comes back as a plain transform node that has the content below it.
		expect([(find("house") as Node).getClassName(), (find("door") as Node).parent]).toEqual(["TransformNode", find("house")]);
		expect((find("pond") as Mesh).material).toMatchObject({ mirroredMeshes: [(find("tree") as Mesh).id] });
		expect((find("meadow") as SpriteMapNode).tiles).toEqual(meadow.tiles);
		// The effect may be built only after loading has finished, hence the polling. Comparing
		// with all systems of the scene also shows that none exists twice.
		await expect.poll(() => (find("fire") as NodeParticleSystemSetMesh).particleSystemSet?.systems).toEqual(other.scene.particleSystems);
	}
});

test("the whole scene goes out with clustered lights and without the editor's camera; a failure is told", async () => {
	const { editor, scene, lines } = createSceneEditor();
	// The light is handed to the container, yet the record has to list it by its own name, like
	// the sun.
	editor.layout.preview.clusteredLightContainer!.addLight(new PointLight("candle", Vector3.Zero(), scene));
	new DirectionalLight("sun", Vector3.Forward(), scene);
	const record = await createWholeRecord(scene);
	expect([names(record.lights), record.cameras]).toEqual([["candle", "sun"], []]);

	const path = join(folder, "kept.korvale");
	// Former content, to show that a failed export leaves an existing file alone.
	writeFileSync(path, "former");
	// Gives the module that replaces the shell, whose `shell` object the real one's types don't
	// know.
	const { shell } = (await import("desktop-shell/page")) as unknown as typeof import("../../../tests/support/file-shell.ts");
	shell.beforeChange = () => {
		throw new Error("no space left");
	};
	// Resolves in spite of the error, which is only told in the console.
	await exportNodeToPath(editor, new TransformNode("node", scene), path);
	// Takes the failing hook away again, as it would stay in the shared module.
	shell.reset();
	expect(lines).toEqual(["error: Error exporting node: no space left"]);
	expect(readFileSync(path, "utf8")).toBe("former");
});
