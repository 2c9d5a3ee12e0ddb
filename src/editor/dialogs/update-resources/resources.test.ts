/*
 * Runs loadResources and updateResources on real model files and compares the scene before and
 * after. The tests import a file into a scene, load a file again as resources outside the scene,
 * mark rows as the dialog would, and apply them. The file may be rewritten between the two loads
 * to stand for a newer version of the model. Files that the tests write go to one temporary
 * folder, and reading goes to the disk. Where the container is disposed after an update, the
 * checks that follow also show that what the scene took over outlives it.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { Bone, FileReading, listNames, type Mesh, PBRMaterial, type Scene } from "korvale";
import "korvale-loaders";
import sharp from "sharp";
import { beforeEach, expect, test, vi } from "vitest";
import { makeHouse } from "../../../../tests/support/house.ts";
import { letterAsGlb } from "../../../../tests/support/letter-f.ts";
import { createSelectingEditor } from "../../../../tests/support/selecting-editor.ts";
import { loadImportedSceneFile } from "../../../loader/import.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { clearUndoRedo, undo } from "../../../tools/undoredo.ts";
import { toast } from "../../../ui/toaster.tsx";
import { pasteCopies } from "../../edits/paste.ts";
import { loadResources, updateResources } from "./resources.ts";

// Vitest hoists this above the imports, so modules that import the shell while they load already
// get the replacement.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "resources-"));
projectConfiguration.path = join(folder, "project.kvleditor");
// The loaders get an ArrayBuffer of their own: slice(0) copies the bytes out of the buffer that
// Node returned.
FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
const skin = fileURLToPath(new URL("../../../../packages/korvale-loaders/src/fixtures/simple-skin.gltf", import.meta.url));

// The undo history is shared by the whole module. Emptied here, it holds nothing from an earlier
// test that undo() could take back.
beforeEach(clearUndoRedo);

/**
 * One string for each list, such as "meshes 3", so a failed comparison shows which list grew or
 * shrank.
 */
const count = (scene: Scene) => listNames.map((name) => `${name} ${scene[name].length}`);

test("a marked mesh takes the file's shape where it stands, and gives it back", async () => {
	const { editor, scene } = createSelectingEditor();
	const image = await sharp({ create: { width: 2, height: 2, channels: 3, background: "red" } })
		.png()
		.toBuffer();
	const path = join(folder, "letter.glb");
	writeFileSync(path, letterAsGlb(image));
	const placed = (await loadImportedSceneFile(scene, path, editor))!;
	const [root, mesh] = placed.meshes;
	root!.position.x = 500;
	const former = mesh!.geometry!;
	// Measured in the world, so it covers both the shape and the place of the root, which was
	// moved by 500.
	const extent = () => mesh!.getBoundingInfo().boundingBox.maximumWorld.asArray().map(Math.round);
	expect(extent()).toEqual([570, 100, 10]);
	// Halves the shape in the scene, so that the file's differs from it. The corner goes from
	// [570, 100, 10] to [535, 50, 5]: 500 + 70 / 2, 100 / 2 and 10 / 2.
	former.setVerticesData(
		"position",
		former.getVerticesData("position")!.map((value) => value / 2),
	);
	const resources = await loadResources(scene, root!, path);
	expect(resources.assetMeshes.map(({ object }) => object.name)).toEqual(["letter"]);
	expect(resources.assetMeshes[0]!.matchedResource).toBe(mesh);
	resources.assetMeshes[0]!.update = true;
	const [id, material] = [mesh!.id, mesh!.material];
	updateResources(scene, resources);
	// Comes before the checks on purpose: updateResources took the geometry out of the container's
	// list, so it must survive this.
	resources.container.dispose();
	expect([extent(), mesh!.id, mesh!.material]).toEqual([[570, 100, 10], id, material]);
	expect(mesh!.hasReversedFaces).toBe(false);
	undo();
	expect([extent(), mesh!.geometry]).toEqual([[535, 50, 5], former]);
});

test("a marked animation moves the hierarchy; a cancelled dialog leaves nothing", async () => {
	const { editor, scene } = createSelectingEditor();
	const placed = (await loadImportedSceneFile(scene, skin, editor))!;
	const root = placed.meshes.find(({ parent }) => !parent)!;
	const before = count(scene);
	// Loading and disposing without an update is what Cancel does. Each list of the scene must
	// then be as long as before.
	(await loadResources(scene, root, skin)).container.dispose();
	expect(count(scene)).toEqual(before);

	// Strings rather than the quaternions themselves, because an animation can change those in
	// place and `own` would change with them.
	const pose = () => placed.transformNodes.map(({ rotationQuaternion }) => rotationQuaternion?.toString());
	const own = pose();
	const resources = await loadResources(scene, root, skin);
	const [row] = resources.assetAnimationGroups;
	// A group needs all three: updateResources passes over one that isn't marked or lacks either
	// root. Loading leaves both roots null, as only the user can tell them.
	Object.assign(row!, { update: true, rootNode: root, matchedRootNode: resources.container.meshes.find(({ parent }) => !parent) });
	const info = vi.spyOn(toast, "info").mockReturnValue("");
	updateResources(scene, resources);
	// The import already brought a group of this name into the scene, so the user must be told
	// about the second one.
	expect(info).toHaveBeenCalledWith(expect.stringContaining(`"${row!.object.name}"`));
	resources.container.dispose();
	const group = scene.animationGroups.at(-1)!;
	expect([scene.animationGroups.length, group.name]).toEqual([2, row!.object.name]);
	expect(group.targetedAnimations.length).toBeGreaterThan(0);
	// The targets must be nodes of the scene. A group that still moved the nodes of the container
	// would move nothing visible, and those are disposed by now.
	const moved = [...placed.transformNodes, ...placed.meshes] as unknown[];
	expect(group.targetedAnimations.every(({ target }) => moved.includes(target))).toBe(true);
	group.goToFrame(60);
	expect(pose()).not.toEqual(own);
	// Has to bring back the pose too, not just remove the group: the joints were left at frame 60.
	undo();
	expect([count(scene), pose()]).toEqual([before, own]);
});

test("a copied figure takes a clip by its joints, whatever prefix the file gives them, and none that fits nothing", async () => {
	const { editor, scene } = createSelectingEditor();
	const placed = (await loadImportedSceneFile(scene, skin, editor))!;
	pasteCopies(editor, [placed.meshes.find(({ parent }) => !parent)!], null, false);
	// The copy comes after the original in its list, hence findLast. Both lists are searched
	// because the root of a copy can be an instance instead of a plain mesh.
	const copy = [...scene.meshes, ...scene.transformNodes].findLast(({ parent }) => !parent)!;
	const joints = new Set<unknown>(copy.getDescendants());
	const count = scene.animationGroups.length;
	// Applies the file's clip to the copy, with the prefix put before the names of the file's
	// nodes. Returns one boolean for each group added since the start of the test, so the result
	// grows from call to call. updateResources drops groups without targets, so a true never comes
	// from an empty group.
	const take = async (prefix: string) => {
		const resources = await loadResources(scene, copy, skin);
		const { container, objectTransformNodes, assetAnimationGroups } = resources;
		for (const node of container.transformNodes) {
			node.name = `${prefix}${node.name}`;
		}
		// The dialog offers the root nodes from these two lists, so a copy that is in neither
		// couldn't be chosen.
		expect([...resources.objectMeshes, ...objectTransformNodes]).toContain(copy);
		Object.assign(assetAnimationGroups[0]!, { update: true, rootNode: copy, matchedRootNode: container.meshes[0] });
		updateResources(scene, resources);
		container.dispose();
		return scene.animationGroups.slice(count).map(({ targetedAnimations }) => targetedAnimations.every(({ target }) => joints.has(target)));
	};
	vi.spyOn(toast, "info").mockReturnValue("");
	expect(await take("")).toEqual([true]);
	expect(await take("mixamorig1:")).toEqual([true, true]);
	const warning = vi.spyOn(toast, "warning").mockReturnValue("");
	// Nothing matches with this prefix, so no third entry appears: the group is dropped with a
	// warning, and the two from before stay.
	expect(await take("other ")).toEqual([true, true]);
	expect(warning).toHaveBeenCalledOnce();
});

test("vertices follow the joints that have the names of theirs, though the file has them in another order, and one more", async () => {
	const { editor, scene } = createSelectingEditor();
	const placed = (await loadImportedSceneFile(scene, skin, editor))!;
	const mesh = placed.meshes.find(({ skeleton }) => skeleton) as Mesh;
	// Reads through the mesh each time, since the update gives it another geometry, and copies the
	// values so that `own` stays as it was.
	const read = () => [...mesh.geometry!.getVerticesData("matricesIndices")!];
	const own = read();
	const resources = await loadResources(scene, placed.meshes.find(({ parent }) => !parent)!, skin);
	const [row] = resources.assetMeshes;
	const { bones } = row!.object.skeleton!;
	// Turns the file's joints from 0, 1 into 1, 0, then adds "finger" at index 2, below the joint
	// that now comes first, which is the scene's joint 1.
	bones.reverse();
	bones.push(new Bone("finger", row!.object.skeleton!, bones[0]!));
	const joints = row!.object.geometry!.getVerticesData("matricesIndices")!;
	// Rewrites the vertices to suit: those of joint 0 now say 1, and those of joint 1 say 2, the
	// finger. The update must map 1 back to 0 by name, and 2 to 1, since the scene has no finger
	// and its parent counts instead.
	row!.object.geometry!.setVerticesData(
		"matricesIndices",
		joints.map((joint) => (joint === 1 ? 2 : 1 - joint)),
	);
	row!.update = true;
	updateResources(scene, resources);
	expect(read()).toEqual(own);
});

test("a mesh keeps its shape keys, which become those of the file with their names", async () => {
	const { editor, scene } = createSelectingEditor();
	const path = skin.replace("simple-skin", "AnimatedMorphCube");
	const placed = (await loadImportedSceneFile(scene, path, editor))!;
	const mesh = placed.meshes.find(({ morphTargetManager }) => morphTargetManager) as Mesh;
	const target = mesh.morphTargetManager!.getTarget(0);
	const former = target.positions!;
	const resources = await loadResources(scene, placed.meshes.find(({ parent }) => !parent)!, path);
	const [row] = resources.assetMeshes;
	// map makes a new array, so `former` keeps the values that undo has to bring back.
	const resculpted = former.map((value) => value * 2);
	row!.object.morphTargetManager!.getTarget(0).positions = resculpted;
	row!.update = true;
	updateResources(scene, resources);
	// The vertex count is the same, so the mesh keeps its own target object, to which animations
	// may be bound, and only the arrays in it are replaced.
	expect([mesh.morphTargetManager!.getTarget(0), target.positions]).toEqual([target, resculpted]);
	undo();
	expect(target.positions).toEqual(former);
});

test("a part whose transform was applied in the modelling program stays as large as it was", async () => {
	const { editor, scene } = createSelectingEditor();
	const path = join(folder, "applied.gltf");
	const file = JSON.parse(makeHouse({ parts: 2 }));
	// Here the size comes from the node: a scale of 2 on vertices of the plain size.
	file.nodes[1].scale = [2, 2, 2];
	writeFileSync(path, JSON.stringify(file));
	const placed = (await loadImportedSceneFile(scene, path, editor))!;
	const part = placed.meshes.find(({ name }) => name === "wall 1") as Mesh;
	const corners = () => [part.getBoundingInfo().boundingBox.minimumWorld, part.getBoundingInfo().boundingBox.maximumWorld].join();
	const own = corners();
	// Now the vertices are twice as large and the node has no scale. Taken as they are, they would
	// be scaled by 2 again in the scene, so the update has to halve them first.
	writeFileSync(path, makeHouse({ parts: 2, scale: 2 }));
	const resources = await loadResources(scene, placed.meshes.find(({ parent }) => !parent)!, path);
	resources.assetMeshes.find(({ object }) => object.name === "wall 1")!.update = true;
	updateResources(scene, resources);
	resources.container.dispose();
	expect([part.scaling.x, corners()]).toEqual([2, own]);
});

/**
 * The counts differ, and so do their sums, so a mesh's triangles tell which materials it holds: 3
 * can be wood alone or brick with glass.
 */
const triangles = { brick: 1, glass: 2, wood: 3 };
type Material = keyof typeof triangles;

/** Objects with as many triangles of each of these materials as the table says. */
function makeWalls(materials: readonly Material[], names = ["wall"]): string {
	const file = JSON.parse(makeHouse({ parts: 2 }));
	const [positions, indices] = file.accessors;
	const all = Object.keys(triangles) as Material[];
	// Accessor 0 stays the positions and the index accessors follow in the order of `all`. Glass,
	// at 1 in that order, gets accessor 2 with 2 * 3 = 6 indices.
	return JSON.stringify({
		...file,
		materials: all.map((name) => ({ name })),
		accessors: [positions, ...all.map((name) => ({ ...indices, count: triangles[name] * 3 }))],
		scenes: [{ nodes: names.map((_, index) => index) }],
		nodes: names.map((name) => ({ name, mesh: 0 })),
		meshes: [
			{
				primitives: materials.map((name) => ({
					attributes: { POSITION: 0 },
					indices: all.indexOf(name) + 1,
					material: all.indexOf(name),
				})),
			},
		],
	});
}

// In the first case the one mesh gets 1 + 2 = 3 triangles. In the others the numbers of the parts
// shift, so pairing by name alone would give glass to the mesh of brick. The part whose material
// is gone keeps its shape.
test.each<[string, Material[], Material[], number[]]>([
	["with a further material comes as a whole", ["brick"], ["brick", "glass"], [3]],
	["that lost a material has the others where they were", ["brick", "glass", "wood"], ["glass", "wood"], [1, 2, 3]],
	["that lost all but one material has that one where it was", ["brick", "glass"], ["glass"], [1, 2]],
])("an object %s", async (_, before, after, expected) => {
	const { editor, scene } = createSelectingEditor();
	const path = join(folder, "wall.gltf");
	writeFileSync(path, makeWalls(before));
	const placed = (await loadImportedSceneFile(scene, path, editor))!;
	// Leaves out nodes without a shape, such as the root.
	const parts = placed.meshes.filter((mesh) => mesh.getTotalVertices() > 0);
	writeFileSync(path, makeWalls(after));
	const resources = await loadResources(scene, placed.meshes.find(({ parent }) => !parent)!, path);
	for (const row of resources.assetMeshes) {
		expect(row.matchedResource).not.toBeNull();
		row.update = true;
	}
	// Spying again on the same method returns the earlier spy with its calls, hence mockClear.
	const info = vi.spyOn(toast, "info").mockClear().mockReturnValue("");
	updateResources(scene, resources);
	resources.container.dispose();
	expect(parts.map((part) => part.getTotalIndices() / 3)).toEqual(expected);
	expect(info.mock.calls.flat().join()).toBe(
		parts.length < after.length ? '"wall" keeps its one material here. The file has several for it: "brick", "glass".' : "",
	);
});

test("of many objects that got further materials, a single notice tells", async () => {
	const { editor, scene } = createSelectingEditor();
	const path = join(folder, "walls.gltf");
	const names = ["north", "south"];
	writeFileSync(path, makeWalls(["brick"], names));
	const placed = (await loadImportedSceneFile(scene, path, editor))!;
	writeFileSync(path, makeWalls(["brick", "glass"], names));
	const resources = await loadResources(scene, placed.meshes.find(({ parent }) => !parent)!, path);
	for (const row of resources.assetMeshes) {
		row.update = true;
	}
	const info = vi.spyOn(toast, "info").mockClear().mockReturnValue("");
	updateResources(scene, resources);
	resources.container.dispose();
	expect(info.mock.calls).toEqual([[expect.stringMatching(/^2 objects keep/)]]);
});

test("each version of a house changes the shapes of its thousand parts, but neither their places nor what they were given here", async () => {
	const { editor, scene } = createSelectingEditor();
	const path = join(folder, "house.gltf");
	writeFileSync(path, makeHouse({ parts: 1000 }));
	const placed = (await loadImportedSceneFile(scene, path, editor))!;
	const root = placed.meshes.find(({ parent }) => !parent)!;
	const parts = placed.meshes.filter((mesh) => mesh !== root) as Mesh[];
	const paint = new PBRMaterial("paint", scene);
	// Gives the parts what a user would: another material for every second one, a script and a
	// height of its own. An update that mixed up two parts would show in describe().
	for (const [index, part] of parts.entries()) {
		part.material = index % 2 ? paint : part.material;
		part.metadata = { ...part.metadata, scripts: [{ key: `${index}.ts` }] };
		part.position.y = index;
	}
	const describe = () => parts.map(({ material, metadata, position }) => [material!.name, metadata!.scripts, position.asArray()]);
	const [own, count] = [describe(), scene.meshes.length];
	// A set has a single entry only if all parts are equally high. For version 2, extendSize.y is
	// 1, which gives 200.
	const heights = () => new Set(parts.map((part) => Math.round(part.getBoundingInfo().boundingBox.extendSize.y * 200)));
	for (const version of [2, 3]) {
		// The file has 2 or 3 parts more than the scene, and other distances. The second round
		// replaces geometry that itself came from an update.
		writeFileSync(path, makeHouse({ parts: 1000 + version, scale: version, distance: version }));
		const resources = await loadResources(scene, root, path);
		// Rows of the additional parts have no match and drop out here. They are marked below all
		// the same, and updateResources must skip them without adding meshes.
		expect(new Set(resources.assetMeshes.flatMap(({ matchedResource }) => matchedResource ?? []))).toEqual(new Set(parts));
		for (const row of resources.assetMeshes) {
			row.update = true;
		}
		updateResources(scene, resources);
		resources.container.dispose();
		expect([heights(), scene.meshes.length]).toEqual([new Set([version * 100]), count]);
		expect(describe()).toEqual(own);
	}
});
