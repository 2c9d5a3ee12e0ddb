/*
 * Builds a scene with an object of each kind, plus a link to a second scene built the same way,
 * and checks that nothing in it gets lost. Each run first brings the objects to one of several
 * places, such as removed but undoable, then renames files and replaces materials, and only then
 * brings the objects back. After that it copies each object and undoes the copy, saves the scene,
 * opens it again and compares the two. The hook before each test fills `window` and `objects`,
 * which the places and the test share, so the places can only run after it.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { GaussianSplattingMesh, type Node, type Scene, TransformNode } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { buildEveryKind } from "../../../tests/support/every-kind.ts";
import { getSceneObjects } from "../../../tests/support/random-edits.ts";
import type { SceneEditor } from "../../../tests/support/scene-editor.ts";
import { openScene, project, scenePath, startWithOpenProject } from "../../../tests/support/scene-folder.ts";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { splatsAsSplat } from "../../../tests/support/splats.ts";
import { showSceneValues, showValues } from "../../../tests/support/values.ts";
import { createFullscreenGui } from "../../kinds/gui-files.ts";
import { getKind, kinds } from "../../kinds/index.ts";
import { addGaussianSplattingMeshPartProxyMesh } from "../../kinds/splat/add-part.ts";
import { createSceneLink } from "../../project/load/scene-link.ts";
import { followMovesInScene } from "../../project/moves/follow.ts";
import { replaceMaterial } from "../../project/reload/replace-material.ts";
import { saveScene } from "../../project/save/scene.ts";
import { isDisposed } from "../../tools/disposed.ts";
import { isMultiMaterial } from "../../tools/guards/material.ts";
import { isAbstractMesh, isLight, isNode } from "../../tools/guards/nodes.ts";
import { isAdvancedDynamicTexture } from "../../tools/guards/texture.ts";
import { isLinked, listOwn } from "../../tools/scene/contents.ts";
import { clearUndoRedo, undo } from "../../tools/undoredo.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { cloneObjects } from "./clone.tsx";
import { pasteCopies } from "./paste.ts";
import { removeObjects } from "./remove.ts";
import { setClustered } from "./set-clustered.ts";

// Vitest hoists these calls above the imports, so the modules imported above get the replacements
// too.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();

let window: SelectingEditor;
let objects: GraphObject[];

/**
 * Told by identity, not by kind, so other cameras in the scene still count as objects.
 */
const isEquipment = ({ layout: { preview } }: EditorWindow, object: unknown) =>
	object === preview.camera || object === preview.clusteredLightContainer;

/** One object of each kind, with a script of its own. */
async function build({ editor, scene }: SceneEditor) {
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	const statue = new GaussianSplattingMesh("Statue", scene);
	scene.removeMesh(statue);
	statue.updateData(new Uint8Array(splatsAsSplat()));
	Object.assign(addGaussianSplattingMeshPartProxyMesh(statue, scene)!, { isPickable: false, infiniteDistance: true });
	// Created in descending order, so that the order of creation differs from the order of the
	// numbers.
	for (const number of [2, 1]) {
		const layout = { name: `Menu ${number}`, uniqueId: number, guiType: "fullscreen", content: {} };
		await writeFile(join(project(), `assets/menu-${number}.gui`), JSON.stringify(layout));
		createFullscreenGui(layout, scene, "");
	}
	const scripted = listObjects(editor).filter((object) => !isAdvancedDynamicTexture(object)) as { metadata?: object | null }[];
	for (const object of scripted) {
		// Spreading keeps what metadata is there, and adds nothing where it is null or undefined.
		// The key is the path below src, so "old.ts" stands for the "src/old.ts" renamed in the
		// test.
		object.metadata = { ...object.metadata, scripts: [{ key: "old.ts", enabled: true }] };
	}
}

/** Those of linked scenes, too. */
const listObjects = (editor: EditorWindow) => getSceneObjects(editor).filter((object) => !isEquipment(editor, object));

beforeEach(async () => {
	clearUndoRedo();
	// The linked scene needs an editor of its own, and has to be on disk before the window's scene
	// can link to it.
	const linked = createSelectingEditor();
	await build(linked);
	const linkedPath = join(project(), "assets/linked.scene");
	await mkdir(linkedPath);
	expect(await saveScene(linked.editor, project(), linkedPath)).toBe(true);
	window = createSelectingEditor();
	await build(window);
	await createSceneLink(window.editor, linkedPath);
	objects = listObjects(window.editor).filter((object) => !isLinked(object));
	const present = new Set(objects.map(getKind));
	// Fails as soon as a kind with a file and an icon has no example in the scene, so a new kind
	// can't go untested unnoticed.
	expect(kinds.filter((kind) => kind.file && kind.icon && !present.has(kind))).toEqual([]);
});

/** By their numbers, since meshes come in the order of their files. */
const describeObjects = ({ editor, scene }: SceneEditor) => {
	scene.onBeforeRenderObservable.notify(scene); // with a frame, sprite managers take the names of their nodes
	const found = listObjects(editor).filter((object) => !isLinked(object));
	return Object.fromEntries(
		(found as { uniqueId: number }[]).map((object) => {
			// The editor outlines what the pointer is over.
			const { overlayAlpha, overlayColor, ...values } = showValues(object);
			// The parent is given by its number, so a child that comes back below another node
			// shows as a difference.
			return [object.uniqueId, { ...values, parent: (object as Partial<Node>).parent?.uniqueId }];
		}),
	);
};

/**
 * Covers what a record keyed by number can't show: the order within each list. Meshes are left
 * out, also among the root nodes, because their order may change with a save.
 */
const listInOrder = ({ editor, scene }: SceneEditor) =>
	(["transformNodes", "lights", "cameras", "particleSystems", "layers", "animationGroups", "rootNodes"] as const).map((name) =>
		(scene[name] as object[])
			.filter((object) => !isEquipment(editor, object) && !isAbstractMesh(object) && !isLinked(object))
			.map((object) => (object as { name: string }).name),
	);

const groupAll = (): TransformNode => {
	const group = new TransformNode("around", window.scene);
	// Only nodes without a parent move, so the hierarchy below them stays as it is. The group
	// isn't in `objects`, which was listed earlier.
	for (const node of objects.filter(isNode).filter(({ parent }) => !parent)) {
		node.parent = group;
	}
	return group;
};

/** Brings all objects to a place, and returns the way back. */
const places: Record<string, () => () => void> = {
	"at the top of the scene": () => () => {},
	"below a group that is switched off": () => {
		groupAll().setEnabled(false);
		window.scene.onBeforeRenderObservable.notify(window.scene); // with a frame, its sprites leave the scene's lists
		return () => {};
	},
	"in the container of clustered lights": () => {
		for (const light of objects.filter(isLight)) {
			setClustered(window.editor, light, true);
		}
		return () => {};
	},
	"removed one by one": () => {
		for (const object of objects) {
			removeObjects(window.editor, [object]);
		}
		// One undo for each removal, last one first: after removing A, B and C, they return as C,
		// B, A.
		return () => objects.forEach(undo);
	},
	"removed with the group around it": () => {
		removeObjects(window.editor, [groupAll()]);
		// The group went in a single removal, so one undo brings it back with all that is below
		// it.
		return undo;
	},
};

const listUsed = ({ materials, multiMaterials, textures, skeletons, animationGroups }: Scene) =>
	[materials, multiMaterials, textures, skeletons, animationGroups].flat();

test.each(Object.entries(places))(
	"%s, nothing is lost when files are renamed and replaced, and when copies are undone",
	async (_, enter) => {
		const { editor, scene } = window;
		const leave = enter();
		const moves = [
			["src/old.ts", "src/new.ts"],
			["assets/wood.png", "assets/oak.png"],
		] as const;
		// Runs before leave(), so in the places that remove objects, the changes must reach what
		// only the undo steps still hold.
		followMovesInScene(scene, new Map(moves));
		for (const material of listOwn(scene, "materials")) {
			// The alpha of 0.3 marks the replacement, so a mesh that still wears the former
			// material can be told by its alpha.
			replaceMaterial(material, { ...material.serialize(), alpha: 0.3 });
		}
		leave();
		// Linked objects are included here, so they have to follow the renames as well.
		for (const object of listObjects(editor)) {
			expect(JSON.stringify(showValues(object))).not.toMatch(/old\.ts|wood\.png/);
		}
		const worn = listOwn(scene, "meshes").flatMap(({ material }) => material ?? []);
		// Multi-materials are only checked for being disposed, as the loop above goes through the
		// scene's list of plain materials.
		expect(worn.filter((material) => isDisposed(material) || (!isMultiMaterial(material) && material.alpha !== 0.3))).toEqual([]);

		// Taken before any copying, as the copies may share these with their originals, and
		// dropping a copy must not dispose them.
		const used = listUsed(scene);
		for (const object of objects) {
			for (const copy of [
				() => cloneObjects(editor, [object], { shareSkeleton: true }),
				() => pasteCopies(editor, [object], null, false),
			]) {
				copy();
				undo();
				removeObjects(editor, [object]); // the copy can't come back any more
				// Brings the original back, so the next round starts with it in the scene again.
				undo();
			}
		}
		expect(used.filter(isDisposed)).toEqual([]);
		// Extra entries are allowed, but each one used before has to be there still.
		expect(listUsed(scene)).toEqual(expect.arrayContaining(used));

		expect(await saveScene(editor, project(), scenePath())).toBe(true);
		const reopened = await openScene();
		expect(describeObjects(reopened)).toEqual(describeObjects(window));
		expect(listInOrder(reopened)).toEqual(listInOrder(window));
		expect(showSceneValues(reopened.scene)).toEqual(showSceneValues(scene));
	},
);
