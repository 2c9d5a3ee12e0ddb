/*
 * Checks saving against random edits, with files in a scene folder. The first test mixes edits,
 * undo, redo and saves on a failing disk, then expects that a good save leaves the same files as
 * one into an empty folder, and that the scene opened from them has the same vertices and saves to
 * the same files. The second keeps the files for some lengths of the history and compares them
 * while it undoes and redoes everything, with a linked scene changing in between. Both collect
 * what was logged, where only expected messages may remain.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type Mesh, type Node, type PlainRecord, type Scene, VertexBuffer } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import { beforeEach, expect, test, vi } from "vitest";
import { buildEveryKind } from "../../../tests/support/every-kind.ts";
import { clean, shell } from "../../../tests/support/file-shell.ts";
import {
	createRandom,
	editAnythingAtRandom,
	editAtRandom,
	getSceneNodes,
	getSceneObjects,
	type Random,
} from "../../../tests/support/random-edits.ts";
import type { SceneEditor } from "../../../tests/support/scene-editor.ts";
import {
	compare,
	type Folder,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithSceneFolder,
	trouble,
} from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { createSceneLink } from "../../project/load/scene-link.ts";
import { reloadSceneLinks } from "../../project/reload/scene-links.ts";
import { saveScene } from "../../project/save/scene.ts";
import { isCollisionInstancedMesh, isMesh, isNode } from "../../tools/guards/nodes.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { isLinked } from "../../tools/scene/contents.ts";
import { clearUndoRedo, redo, stack, undo } from "../../tools/undoredo.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();
beforeEach(() => {
	clearUndoRedo();
	// Vitest runs the returned function after each test. The path is shared through its module, so
	// the one that addNamedAssets sets would otherwise reach the next test.
	return () => {
		projectConfiguration.path = null;
	};
});

const tools = ["EditorCamera", "ClusteredLightContainer", "CollisionMesh"];

/** What the tree lets the user select. */
const isSelectable = (node: Node) =>
	!isLinked(node) &&
	!tools.includes(node.getClassName()) &&
	!isCollisionInstancedMesh(node) &&
	!(isMesh(node) && (node as Mesh)._masterMesh);

/**
 * Changes the geometry directly, without a step in the history, so undo doesn't take it back.
 * Nodes without vertex positions are left as they are.
 */
function moveVertices(mesh: Node) {
	const positions = isMesh(mesh) && (mesh as Mesh).getVerticesData(VertexBuffer.PositionKind);
	if (positions) {
		(mesh as Mesh).setVerticesData(
			VertexBuffer.PositionKind,
			positions.map((value) => value + 1),
		);
	}
}

/** Straight from the objects: what a save remembers of them could be wrong. */
const readVertices = (scene: Scene) =>
	Object.fromEntries(scene.meshes.filter(isMesh).map((mesh) => [mesh.id, (mesh as Mesh).getVerticesData(VertexBuffer.PositionKind)]));

/** A disk on which a share of all changes fails. */
async function withBadDisk(random: Random, save: () => Promise<boolean>): Promise<void> {
	// Drawn once for each save: at 0.05 a few scattered changes fail, at 1 all of them.
	const share = random.pick([0.05, 0.3, 1]);
	shell.beforeChange = (operation, path) => {
		if (random.chance(share)) {
			throw new Error(`EIO: ${operation} ${path}`);
		}
	};
	// The save may reject or answer false, and neither counts here. Since the rejection is caught,
	// the next line is reached and later saves have a working disk.
	await save().catch(() => {});
	shell.beforeChange = () => {};
}

test.each([1, 2, 3, 4])(
	"whatever was edited, undone and saved in vain before, a save holds all (seed %i)",
	async (seed) => {
		const window = createSelectingEditor();
		const { editor, scene, lines } = window;
		await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
		const save = () => saveScene(editor, project(), scenePath());
		const random = createRandom(seed);
		let done: string[] = [];

		/** What a save into an empty folder changes: nothing, if the one before it has left nothing out and nothing behind. */
		const saveAnew = async (save: () => Promise<boolean>) => {
			const before = await readFolder();
			await clean(scenePath());
			// Without the recursive option this fails if the folder still exists, so the save
			// surely starts with nothing.
			await mkdir(scenePath());
			expect(await save()).toBe(true);
			return compare(before, await readFolder());
		};

		for (let step = 0; step < 80; step++) {
			const nodes = getSceneNodes(editor).filter(isSelectable);
			if (nodes.length === 0) {
				// The edits may have removed everything by now. An undo can bring some of it back,
				// and this still counts as one of the 80 rounds.
				undo();
				continue;
			}
			done.push(editAtRandom(window, nodes, random));
			// The nodes were listed before the edit, so the mesh whose vertices move may be one
			// that was just removed.
			random.pick([undo, redo, () => moveVertices(random.pick(nodes)), () => {}])();
			if (random.chance(0.2)) {
				await withBadDisk(random, save);
				expect(trouble(lines).filter((line) => !line.includes("EIO"))).toEqual([]);
				lines.length = 0;
			}
			if (random.chance(0.2)) {
				expect(await save()).toBe(true);
				// A file that the save wrongly took for unchanged, or left behind from a removed
				// object, shows up here as a difference.
				expect(await saveAnew(save), done.join("\n")).toEqual([]);
				const other = await openScene();
				expect(readVertices(other.scene)).toEqual(readVertices(scene));
				expect(await saveAnew(other.save), done.join("\n")).toEqual([]);
				// saveAnew empties the folder between two saves, so a message about that is
				// expected.
				const isEmptied = (line: string) => line.includes("removed all files of this scene");
				expect(trouble([...lines, ...other.lines]).filter((line) => !isEmptied(line))).toEqual([]);
				done = [];
				lines.length = 0;
			}
		}
	},
	150_000,
);

/** A menu, and a link to another scene. Returns how that is changed and saved in a window of its own. */
async function addNamedAssets({ editor, scene }: SceneEditor) {
	const menu = AdvancedDynamicTexture.CreateFullscreenUI("Menu", true, scene);
	menu.uniqueId = 4711;
	const layout = { name: "Menu", uniqueId: 4711, guiType: "fullscreen", content: menu.serializeContent() };
	await writeFile(join(project(), "assets/menu.gui"), JSON.stringify(layout));
	const linkedPath = join(project(), "assets/linked.scene");
	await mkdir(linkedPath);
	const linked = createSelectingEditor();
	await buildEveryKind(linked.scene, linked.editor.layout.preview.clusteredLightContainer!);
	const saveLinked = async () => {
		// Each call moves a mesh by one, so the linked scene differs every time and the reload has
		// something to bring in.
		linked.scene.meshes[0]!.position.x++;
		expect(await saveScene(linked.editor, project(), linkedPath)).toBe(true);
		await reloadSceneLinks(editor, linkedPath);
	};
	await saveLinked();
	projectConfiguration.path = join(project(), "project.kvleditor");
	await createSceneLink(editor, linkedPath);
	return saveLinked;
}

const seeds = process.env.KORVALE_SEEDS?.split(",").map(Number) ?? [1, 2];

test.each(seeds)(
	"undo and redo of random edits of all kinds of objects give the very same files (seed %i)",
	async (seed) => {
		const window = createSelectingEditor();
		const { editor, scene, lines } = window;
		await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
		const saveLinked = await addNamedAssets(window);
		const random = createRandom(seed);
		const readSaved = async (): Promise<Folder> => {
			expect(await saveScene(editor, project(), scenePath())).toBe(true);
			const folder = await readFolder();
			const settings = JSON.parse(folder["config.json"]!);
			// A camera that was away during a save has its effects behind those of the others.
			settings.rendering.sort((one: PlainRecord, other: PlainRecord) => (one.cameraId < other.cameraId ? -1 : 1));
			return { ...folder, "config.json": JSON.stringify(settings, null, 4) };
		};
		const done: string[] = [];
		/** By the length of the history. Not for each: saves take most of the time. */
		const states = new Map([[0, await readSaved()]]);
		const check = async (step: string, length: number) => {
			if (random.chance(0.2)) {
				await saveLinked();
			}
			// There are states for 0, 5, 10, 15, 20 and 25 steps. At other lengths the undo or
			// redo is just done, perhaps with a change of the linked scene.
			const state = states.get(length);
			if (state) {
				expect(compare(await readSaved(), state), `after ${step} to ${length} of\n${done.join("\n")}`).toEqual([]);
			}
		};
		while (stack.length < 25) {
			const before = stack.length;
			const objects = getSceneObjects(editor).filter((object) => (isNode(object) ? isSelectable(object) : !isLinked(object)));
			const edit = editAnythingAtRandom(window, objects, random);
			if (stack.length > before) {
				done.push(`${stack.length}: ${edit}`);
				if (stack.length % 5 === 0) {
					states.set(stack.length, await readSaved());
				}
			}
		}
		for (let length = stack.length - 1; length >= 0; length--) {
			undo();
			await check("undo", length);
		}
		// Undone steps must still count in stack.length, or this loop would end at once.
		for (let length = 1; length <= stack.length; length++) {
			redo();
			await check("redo", length);
		}
		// The redo to 25 steps was checked with a save, so the folder holds the final state, which
		// a freshly opened scene must write again unchanged.
		const other = await openScene();
		const saved = await readFolder();
		expect(await other.save()).toBe(true);
		expect(compare(await readFolder(), saved), `opened and saved after\n${done.join("\n")}`).toEqual([]);
		const isOfLink = (line: string) => line.includes("The copy comes without the linked scene");
		expect(trouble([...lines, ...other.lines]).filter((line) => !isOfLink(line))).toEqual([]);
	},
	60_000,
);
