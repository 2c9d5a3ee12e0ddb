/*
 * Loads, saves, reloads and exports scenes that contain links to other scenes, and compares what
 * stands in the editor, in the reopened scene and in the exported game. Tests usually put a full
 * scene beside an almost empty open one, link it with createSceneLink, and then describe meshes,
 * lights or sprites as sorted strings or counts, so that two states can be compared in one step.
 * Folder contents are read before and after an action in the same way, where an empty comparison
 * means that no file changed.
 */
import { cp, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type AbstractMesh, FreeCamera, Mesh, MeshBuilder, ParticleSystem, type Scene, TransformNode, Vector3, VertexData } from "korvale";
import { expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { exportGame, openGame } from "../../tests/support/node-game.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import {
	compare,
	createScene,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithOpenProject,
	trouble,
} from "../../tests/support/scene-folder.ts";
import { keepDecal } from "../editor/edits/decal.ts";
import { CollisionMesh } from "../kinds/mesh/collision-mesh.ts";
import { listLinks, type SceneLinkNode } from "../kinds/scene-link/scene-link-node.ts";
import { isCollisionMesh } from "../tools/guards/nodes.ts";
import { getAllLights } from "../tools/light/cluster.ts";
import { createDecalMesh, getDecalSource, isDecal, projectDecal } from "../tools/mesh/decal.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { isNodeEditable } from "../tools/node/metadata.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { createSceneLink } from "./load/scene-link.ts";
import { moveAssets } from "./moves/move-assets.ts";
import { reloadSceneLinks } from "./reload/scene-links.ts";
import { saveScene } from "./save/scene.ts";
import { lockFileName } from "./scene-lock.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

// Uses a timer for animation frames, so code that waits for the next frame goes on without a
// browser window.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithOpenProject();

const linkedPath = () => join(project(), "assets/linked.scene");

/** "linked.scene" holds every kind of object; "main.scene" is open, with one mesh of its own. */
async function openBesideLinked() {
	// The full scene is first written to the usual path, then copied to "linked.scene" and removed
	// there. "main.scene" starts again as an empty folder, so files that a test finds in it later
	// come from that test and its saves.
	await createScene();
	await cp(scenePath(), linkedPath(), { recursive: true });
	await rm(scenePath(), { recursive: true });
	await mkdir(scenePath());
	const window = createSceneEditor();
	const own = new Mesh("own", window.scene);
	return { ...window, own, save: () => saveScene(window.editor, project(), scenePath()) };
}

/**
 * Leaves out meshes that hang on a master mesh, and disposed ones. Without this, the checks of
 * parents and the searches by name could meet meshes that don't stand in the link themselves. The
 * link must have loaded its content.
 */
const meshesOf = (link: SceneLinkNode) => link.content!.meshes.filter((mesh) => !(mesh as Mesh)._masterMesh && !mesh.isDisposed());

test("clustered lights that are off in their own scene are off where it is linked", async () => {
	const { editor } = await openBesideLinked();
	const file = join(linkedPath(), "config.json");
	const { clusteredLight, ...rest } = JSON.parse(await readFile(file, "utf8"));
	const areOn: boolean[] = [];
	// The file is changed between two links to the same scene, so the second link must read it
	// afresh. The round with true shows that the light isn't off for some other reason.
	for (const isEnabled of [false, true]) {
		await writeFile(file, JSON.stringify({ ...rest, clusteredLight: { ...clusteredLight, isEnabled } }));
		await createSceneLink(editor, linkedPath());
		// A new link adds its light at the end of the container they share, so the last entry
		// belongs to the link made in this round.
		areOn.push(editor.layout.preview.clusteredLightContainer!.lights.at(-1)!.isEnabled());
	}
	expect(areOn).toEqual([false, true]);
});

test("a room that was copied in a file manager stays as it is where it is only linked", async () => {
	const { editor, scene } = await createScene();
	const [room, copy] = ["room", "copy"].map((name) => join(project(), "assets", name)) as [string, string];
	await cp(scenePath(), join(room, "main.scene"), { recursive: true });
	// The material file has the same id as the material of the box in the scene. Copying the room
	// then gives two files with one id, and linking must not settle that by rewriting the copy.
	await writeFile(join(room, "box.material"), JSON.stringify(scene.getMeshById("box")!.material!.serialize()));
	await cp(room, copy, { recursive: true });
	const before = await readFolder(copy);
	await createSceneLink(editor, join(copy, "main.scene"));
	expect(compare(before, await readFolder(copy))).toEqual([]);
});

test("a scene that is linked several times is complete at each place, and only its links are saved", async () => {
	const { editor, scene, own, save, lines } = await openBesideLinked();
	// Remembered to show that neither linking nor saving gives the open scene's own mesh another
	// identity.
	const { id, uniqueId } = own;
	const links = [await createSceneLink(editor, linkedPath()), await createSceneLink(editor, linkedPath())] as SceneLinkNode[];
	// Tells the two links apart after reopening, where the sorted positions must be 0 and 500.
	links[1]!.position.x = 500;
	expect(trouble(lines)).toEqual([]);

	const [first, second] = links.map((link) => new Set<unknown>(link.content!.meshes));
	expect(first!.size).toBeGreaterThan(5);
	// A second copy that left out meshes because the first already has them would be smaller.
	expect(second!.size).toBe(first!.size);
	expect(editor.layout.preview.clusteredLightContainer!.lights).toHaveLength(2);
	for (const [index, link] of links.entries()) {
		const content = link.content!;
		const bones = content.skeletons.flatMap((skeleton) => skeleton.bones);
		// Whatever a copy refers to must be in this set of its own objects. If an animation or
		// emitter pointed into the other copy, moving or removing one link would disturb the
		// other.
		const present = new Set<unknown>([...content.meshes, ...content.transformNodes, ...content.lights, ...content.cameras, ...bones]);
		const isOwn = (object: unknown) => present.has(object);
		expect(meshesOf(link).every((mesh) => mesh.isDescendantOf(link))).toBe(true);
		// The user can edit the link as a whole, but not the meshes in it, since changes to these
		// wouldn't be saved with this scene.
		expect([link, ...meshesOf(link)].filter(isNodeEditable)).toEqual([link]);
		// With two links, 1 - index is the other one: 1 for 0, and 0 for 1.
		expect(content.skeletons.length).toBe(links[1 - index]!.content!.skeletons.length);
		expect(content.meshes.every((mesh: AbstractMesh) => !mesh.skeleton || content.skeletons.includes(mesh.skeleton))).toBe(true);
		// Two values are allowed besides the copy's own materials: null for meshes without one,
		// and the debug material, a static member of CollisionMesh that doesn't belong to a single
		// copy.
		const materials = new Set<unknown>([null, CollisionMesh._debugMaterial, ...content.materials, ...content.multiMaterials]);
		expect(content.meshes.filter(({ material }) => !materials.has(material))).toEqual([]);
		expect(content.particleSystems.every(({ emitter }) => isOwn(emitter))).toBe(true);
		const targets = content.animationGroups.flatMap((group) => group.targetedAnimations.map(({ target }) => target));
		expect(targets.filter((target) => !isOwn(target))).toEqual([]);
	}

	expect(await save()).toBe(true);
	expect([own.id, own.uniqueId]).toEqual([id, uniqueId]);
	const saved = await readFolder();
	const names = Object.keys(saved).filter((name) => !name.startsWith("sceneLinks/"));
	expect(names).toEqual(["config.json", `meshes/${own.id}.json`]);
	// Two files for the scene itself and one for each link make four. A linked mesh saved by
	// mistake would already show up in the names above.
	expect(Object.keys(saved).length).toBe(names.length + 2);

	const again = await openScene();
	expect(trouble(again.lines)).toEqual([]);
	expect(
		listLinks(again.scene)
			.map(({ position }) => position.x)
			.sort(),
	).toEqual([0, 500]);
	expect(again.scene.meshes.length).toBe(scene.meshes.length);
	// They look at the same vertices, which were read once.
	const later = await createSceneLink(again.editor, linkedPath());
	const grounds = listLinks(again.scene).map((link) => meshesOf(link).find(({ name }) => name === "Ground")!);
	// The set compares buffers by identity, not by content. Three grounds with equal numbers in
	// separate buffers would give 3 instead of 1.
	expect(new Set(grounds.map((ground) => ground.getVerticesData("position", false)!.buffer)).size).toBe(1);
	expect(grounds).toHaveLength(3);
	// The third link must go before the save, or its file would make the folder differ from the
	// first save.
	later!.dispose();
	expect(await again.save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a decal on a linked mesh hangs on the link, and stays where it was painted", async () => {
	const { editor, scene, save } = await openBesideLinked();
	const link = (await createSceneLink(editor, linkedPath()))!;
	// Shift, uneven scale and rotation together make sure that the decal's vertices are really
	// converted between world space and the space of the link. With a link at the origin, a
	// missing conversion would go unnoticed.
	link.position.x = 500;
	link.scaling.y = 2;
	link.rotation.z = 1;
	const wall = meshesOf(link).find(({ name }) => name === "Ground")!;
	const spot = { angle: 0, size: new Vector3(20, 20, 20), position: wall.getAbsolutePosition().clone(), normal: Vector3.Up() };
	const paint = (name: string, create: typeof createDecalMesh) => {
		const decal = create(wall, spot);
		keepDecal(decal, wall, spot);
		decal.name = name;
		return decal;
	};
	paint("today's", createDecalMesh);
	// As files of older versions have it.
	const former = paint("former", (source, options) => MeshBuilder.CreateDecal("decal", source, options));
	// Refers to the linked mesh by its own id. After reopening, getDecalSource must find the
	// ground from this too.
	former.metadata!["decal"].meshId = wall.id;
	const describe = ({ meshes }: Scene) =>
		meshes
			.filter(({ name }) => name === "today's" || name === "former")
			.map((decal) => {
				// World positions don't depend on the parent or on the space in which a decal
				// keeps its vertices, so both ways of creating it can be compared. One decimal
				// leaves room for rounding errors.
				const data = VertexData.ExtractFromMesh(decal as Mesh).transform(decal.getWorldMatrix());
				return `${decal.name} ${[...data.positions!].map((value) => value.toFixed(1))}`;
			})
			.sort();
	const painted = describe(scene);
	// Sorting puts "former" before "today's". With the name replaced, the two strings are equal
	// only if the vertices are.
	expect(painted[0]!.replace("former", "today's")).toBe(painted[1]);
	expect(await save()).toBe(true);

	const again = await openScene();
	const [linkAgain] = listLinks(again.scene);
	expect(describe(again.scene)).toEqual(painted);
	const decals = again.scene.meshes.filter(isDecal) as Mesh[];
	expect(decals.map((decal) => [decal.parent, getDecalSource(decal)?.name])).toEqual([
		[linkAgain, "Ground"],
		[linkAgain, "Ground"],
	]);
	// Changes the stored size by just 0.001, so that the decal is projected anew while the result
	// should still agree with the painted one at one decimal.
	decals[0]!.metadata!["decal"].sizeX = 20.001;
	expect(projectDecal(decals[0]!)).toBe(true);
	await reloadSceneLinks(again.editor, linkedPath());
	expect(describe(again.scene)).toEqual(painted);
	await exportGame(again.editor);
	expect(describe(await openGame())).toEqual(painted);
});

test("the game has every copy as well, each with its own parts, and begins with a camera of its own scene", async () => {
	const { editor, scene } = await openBesideLinked();
	// The linked scenes bring cameras as well, and the game must not start with one of those.
	new FreeCamera("own eye", Vector3.Zero(), scene);
	for (const x of [0, 500]) {
		const link = await createSceneLink(editor, linkedPath());
		link!.position.x = x;
	}
	await exportGame(editor);
	const listFiles = () => readdir(join(project(), "public/scene"), { recursive: true });
	const names = await listFiles();
	// Loads the linked content again between two exports. The same list of files afterwards shows
	// that names don't change with each load and that no files of the former export pile up.
	await reloadSceneLinks(editor, linkedPath());
	await exportGame(editor);
	expect(await listFiles()).toEqual(names);

	const game = await openGame();
	const describe = ({ meshes }: Scene) =>
		meshes
			.filter((mesh) => !isCollisionMesh(mesh) && !mesh.name.includes("Collider"))
			.map((mesh) => {
				const { x, y, z } = mesh.getAbsolutePosition();
				return `${mesh.name} ${[x, y, z].map((value) => value.toFixed(2))} ${mesh.skeleton?.name} ${mesh.getTotalVertices()}`;
			})
			.sort();
	expect(describe(game)).toEqual(describe(scene));
	const listMoved = ({ animationGroups }: Scene) =>
		new Set(animationGroups.flatMap(({ targetedAnimations }) => targetedAnimations.map(({ target }) => target)));
	// Counts distinct targets. If the animations of both copies moved the same objects in the
	// game, its set would be smaller than the editor's.
	expect(listMoved(game).size).toBe(listMoved(scene).size);
	expect(game.activeCamera?.name).toBe("own eye");
});

test("linked sprites stand where their link puts them, in the game too", async () => {
	const { editor, scene } = await openBesideLinked();
	const link = (await createSceneLink(editor, linkedPath()))!;
	const describe = ({ spriteManagers }: Scene) =>
		spriteManagers.flatMap(({ sprites, scale }) => sprites.map((sprite) => [sprite.getAbsolutePosition(), sprite.width * scale].join(" ")));
	// Positions are cloned while the link is still at the origin, as the input for the expected
	// places computed below.
	const before = scene.spriteManagers[0]!.sprites.map(({ position, width }) => ({ position: position.clone(), width }));
	link.position.x = 500;
	link.rotation.y = 1;
	link.scaling.set(2, 2, 2);
	// The link's world matrix moves the position, and its scale of 2 doubles the width.
	const placed = before.map(({ position, width }) => [Vector3.TransformPoint(position, link.getWorldMatrix()), 2 * width].join(" "));
	// Without sprites, the comparisons would pass with two empty lists.
	expect(placed.length).toBeGreaterThan(0);
	expect(describe(scene)).toEqual(placed);
	await exportGame(editor);
	expect(describe(await openGame())).toEqual(placed);
});

test("what is kept out of a game is kept out of links too, with all below it, but not its copies elsewhere", async () => {
	const { editor, scene, own } = await openBesideLinked();
	const addBox = (name: string) => giveNewIds(MeshBuilder.CreateBox(name, {}, scene));
	const addCopy = (mesh: Mesh, name: string) => giveNewIds(mesh.createInstance(name));
	const group = giveNewIds(new TransformNode("out", scene));
	addBox("out, below").parent = group;
	const source = addBox("out, with a copy");
	source.checkCollisions = true;
	source.parent = group;
	const copy = addCopy(source, "copy");
	copy.position.x = 7;
	// The collider is made for the source, which is kept out at 0. In the game it must stand at 7
	// with the copy that remains.
	await new CollisionMesh("collider", scene, source).setType("cube", source);
	addCopy(own, "out, a copy");
	const wall = addBox("out, with a copy that collides");
	wall.checkCollisions = true;
	addCopy(wall, "wall").position.x = 9;
	new ParticleSystem("smoke", 10, scene).emitter = source;
	own.addLODLevel(10, addBox("level")).addLODLevel(20, addBox("out, a level"));
	// Marks only the topmost nodes. "out, below" and "out, with a copy" get no mark of their own,
	// so they stay out only if the mark on their group counts for its children.
	for (const node of [...scene.transformNodes, ...scene.meshes].filter(({ name, parent }) => name.startsWith("out") && !parent)) {
		node.metadata = { doNotSerialize: true };
	}

	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	await exportGame(editor);
	const game = await openGame();
	const host = createSceneEditor();
	await createSceneLink(host.editor, scenePath());

	const describe = (meshes: AbstractMesh[]) => meshes.map((mesh) => `${mesh.name} ${mesh.getAbsolutePosition().x}`).sort();
	for (const { meshes, particleSystems } of [game, host.scene]) {
		expect(particleSystems).toEqual([]);
		// None of the "out" meshes may be seen, while copies of them remain at 7 and 9. The filter
		// admits meshes that exist but are invisible.
		expect(describe(meshes.filter(({ isVisible }) => isVisible))).toEqual(["copy 7", "level 0", "own 0", "wall 9"]);
	}
	expect(describe(game.meshes.filter(({ checkCollisions }) => checkCollisions))).toEqual(["collider 7", "copy 7", "wall 9"]);
	expect(host.scene.getMeshByName("wall")?.checkCollisions).toBe(true);
});

test("links in a circle, and to what is no scene, cost only themselves", async () => {
	const { editor, save, lines } = await openBesideLinked();
	await expect(createSceneLink(editor, join(project(), "assets/gone.scene"))).rejects.toThrow();
	// A link that can't be loaded must not leave an empty node in the scene.
	expect(listLinks(editor.layout.preview.scene!)).toEqual([]);
	await createSceneLink(editor, linkedPath());
	expect(await save()).toBe(true);
	// The linked scene now links back, and to one that is not there.
	const [name] = Object.keys(await readFolder()).filter((name) => name.startsWith("sceneLinks/"));
	// A link file that was really saved serves as the pattern for the ones written below, so these
	// differ from valid files just in the replaced values.
	const link = JSON.parse((await readFolder())[name!]!);
	await mkdir(join(linkedPath(), "sceneLinks"), { recursive: true });
	for (const [id, _relativePath] of [
		["back", "assets/main.scene"],
		["gone", "assets/gone.scene"],
	]) {
		await writeFile(join(linkedPath(), `sceneLinks/${id}.json`), JSON.stringify({ ...link, id, uniqueId: 1, name: id, _relativePath }));
	}
	expect(trouble(lines)).toEqual([]);
	// A number in place of a path makes this file invalid, while the two others are valid files
	// with targets that can't be loaded.
	const damaged = { ...link, id: "damaged", uniqueId: 2, name: "damaged", _relativePath: 4 };
	await writeFile(join(scenePath(), "sceneLinks/damaged.json"), JSON.stringify(damaged, null, 4));

	const saved = await readFolder();
	const again = await openScene();
	const messages = trouble(again.lines).join("\n");
	expect(messages).toContain('"damaged.json": invalid values for _relativePath');
	expect(messages).toContain(`Can't load scene "assets/main.scene": cycle references detected.`);
	expect(messages).toContain('"gone"');
	expect(again.scene.getMeshByName("own")).not.toBeNull();
	expect(await reloadSceneLinks(again.editor, scenePath())).toBe(0);
	expect(await again.save()).toBe(true);
	// The damaged file is part of the comparison: a save must keep what it couldn't load, or the
	// user would lose it.
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a scene can be dropped into itself, and refuses that copy when it is opened again", async () => {
	await createScene();
	const { editor, scene, save } = await openScene();
	const count = scene.meshes.length;
	const link = await createSceneLink(editor, scenePath());
	// The files don't contain the link yet at this point, so the scene can be read once more
	// without a circle, which doubles the meshes. After the save below, the same link refers to a
	// scene that contains it, and is refused.
	expect(scene.meshes.length).toBe(2 * count);
	expect(link!.getDescendants().filter((node) => node.isDisposed())).toEqual([]);
	expect(await save()).toBe(true);
	const saved = await readFolder();
	const again = await openScene();
	expect(trouble(again.lines).join()).toContain(`Can't load scene "assets/main.scene": cycle references detected.`);
	expect(again.scene.meshes.length).toBe(count);
	expect(await again.save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("a link shows all of its scene also when something of that is renamed while it is read", async () => {
	const { editor, scene, lines } = await openBesideLinked();
	Object.assign(editor.state, { projectPath: projectConfiguration.path });
	const inner = await createSceneLink(editor, linkedPath());
	const inProject = (name: string) => join(project(), "assets", name);
	await cp(linkedPath(), inProject("inner.scene"), { recursive: true });
	await mkdir(join(linkedPath(), "sceneLinks"), { recursive: true });
	const record = { ...inner!.serialize(), name: "Inner", _relativePath: "assets/inner.scene" };
	await writeFile(join(linkedPath(), "sceneLinks/inner.json"), JSON.stringify(record));
	inner!.dispose();

	let moving: ReturnType<typeof moveAssets> | undefined;
	shell.beforeChange = (_, path) => {
		if (path === join(linkedPath(), lockFileName)) {
			// The lock file shows that reading of the outer scene begins, before the link inside
			// it is followed. The assignment happens once, though the hook can run again for the
			// same path when the lock is renewed or removed.
			moving ??= moveAssets(editor, [{ from: inProject("inner.scene"), to: inProject("renamed.scene") }]);
		}
	};
	await createSceneLink(editor, linkedPath());
	// Also fails if the hook never started the move, since the value would then be undefined.
	expect(await moving).toEqual([]);
	expect(trouble(lines)).toEqual([]);
	const links = listLinks(scene).map(({ relativePath, content }) => [relativePath, content!.meshes.length > 5]);
	expect(links).toEqual([
		["assets/linked.scene", true],
		["assets/renamed.scene", true],
	]);
});

test("all links to a scene follow when it is saved elsewhere, and leave nothing behind", async () => {
	const { editor, scene, own } = await openBesideLinked();
	// The debug material is shared by collision meshes and may outlive the links, so it would
	// spoil the counts.
	const isOfScene = (material: unknown) => material !== CollisionMesh._debugMaterial;
	const count = () =>
		[scene.meshes, scene.materials.filter(isOfScene), scene.textures, getAllLights(scene), scene.animationGroups, scene.geometries].map(
			({ length }) => length,
		);
	const before = count();
	const links = [await createSceneLink(editor, linkedPath()), await createSceneLink(editor, linkedPath())] as SceneLinkNode[];
	const withLinks = count();

	expect(await reloadSceneLinks(editor, linkedPath())).toBe(2);
	// Equal counts after reloading show that the former content was disposed of, not just joined
	// by new content.
	expect(count()).toEqual(withLinks);
	for (const link of links) {
		link.dispose();
	}
	expect(count()).toEqual(before);
	expect(scene.meshes).toContain(own);
});
