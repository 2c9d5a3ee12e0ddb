import { mkdtempSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FileReading, type Mesh, MeshBuilder, PBRMaterial, TransformNode, Vector3 } from "korvale";
import "korvale-loaders";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { letterAsObj } from "../../tests/support/letter-f.ts";
import { createSelectingEditor } from "../../tests/support/selecting-editor.ts";
import { removeNodes } from "../editor/edits/remove.ts";
import { renameObject } from "../editor/edits/rename.ts";
import { dropRows } from "../editor/layout/preview/drops/rows.ts";
import type { Editor } from "../editor/main.tsx";
import { loadImportedSceneFile } from "../loader/import.ts";
import { isSoundNode } from "../tools/guards/sound.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { clearUndoRedo, redo, stack, undo } from "../tools/undoredo.ts";
import { toast } from "../ui/toaster.tsx";
import { applyAssets, dropAssets } from "./drop.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
// The images of this test are empty files.
vi.mock("../editor/fields/texture/drop.ts", async (readModule) => {
	const { loadDroppedTexture } = await readModule<typeof import("../editor/fields/texture/drop.ts")>();
	return { readDroppedTexture: loadDroppedTexture };
});

const folder = mkdtempSync(join(tmpdir(), "dropped-"));
projectConfiguration.path = join(folder, "project.kvleditor");
for (const name of ["sky.env", "sky.hdr", "sky.exr", "wood.png", "notes.txt"]) {
	writeFileSync(join(folder, name), "");
}
writeFileSync(join(folder, "wood.material"), JSON.stringify({ customType: "KORVALE.PBRMaterial", name: "wood", uniqueId: 123_456 }));

beforeEach(clearUndoRedo);
vi.stubGlobal("document", { activeElement: null });

test.each([
	["sky.env", { onEmptyArea: false }, "sky.env"],
	["sky.hdr", { onEmptyArea: false }, "sky.hdr"],
	["sky.exr", { onEmptyArea: false }, "sky.exr"],
	["sky.env", { onEmptyArea: true }, null],
	["wood.png", { onEmptyArea: false }, null],
	["notes.txt", { onEmptyArea: false }, null],
])("%s dropped on the scene (%o) makes %s its surroundings", async (name, options, expected) => {
	const { editor, scene } = createSelectingEditor();
	applyAssets(editor, scene, [join(folder, name)], options);
	await expect.poll(() => scene.environmentTexture?.name ?? null).toBe(expected);
	expect(stack.length).toBe(expected ? 1 : 0);
	if (expected) {
		undo();
		expect(scene.environmentTexture ?? null).toBeNull();
		redo();
		expect(scene.environmentTexture?.name).toBe(expected);
	}
});

test.each([
	["opening.cinematic", /double click/],
	["door.ts", /"Scripts"/],
	["birds.json", /sprite manager/],
	["warm.3dl", /"Color Grading"/],
	["notes.txt", /can't be part of a scene/],
])("who drops %s on the viewport reads where it belongs", (name, hint) => {
	const tell = vi.spyOn(toast, "info").mockReturnValue("");
	onTestFinished(() => tell.mockRestore());
	dropAssets(createSelectingEditor().editor as Editor, [join(folder, name)], null, { point: null, isRemote: false });
	expect(tell.mock.lastCall).toEqual([expect.stringMatching(hint), expect.anything()]);
});

test("models that are dropped together go and come back together", async () => {
	const { editor, scene } = createSelectingEditor();
	const paths = ["one.obj", "two.obj"].map((name) => join(folder, name));
	for (const path of paths) {
		writeFileSync(path, letterAsObj(100, "letter.mtl"));
	}
	FileReading.read = async (path) => (await readFile(path)).buffer.slice(0) as ArrayBuffer;
	Object.assign(editor.layout.preview, { importSceneFile: (path: string) => loadImportedSceneFile(scene, path, editor) });
	dropAssets(editor as Editor, paths, null, { point: Vector3.Zero(), isRemote: false });
	await expect.poll(() => stack.length).toBe(2);
	const dropped = scene.meshes.slice();
	undo();
	expect(scene.meshes).toEqual([]);
	redo();
	expect(new Set(scene.meshes)).toEqual(new Set(dropped));
});

test("who drops a model with its pictures is only asked about other ones", () => {
	const { editor, scene } = createSelectingEditor();
	const importSceneFile = vi.fn(async () => null);
	Object.assign(editor.layout.preview, { importSceneFile });
	const hint = vi.spyOn(toast, "info").mockReturnValue("");
	onTestFinished(() => hint.mockRestore());
	const drop = (...names: string[]) => {
		const paths = names.map((name) => join(folder, name));
		dropAssets(editor as Editor, paths, new TransformNode("group", scene), { point: Vector3.Zero(), isRemote: false });
		return hint.mock.calls.length; // groups wear no pictures, and say so
	};
	expect(drop("chair/chair.obj", "chair/textures/oak.png")).toBe(0);
	expect(importSceneFile).toHaveBeenCalledOnce();
	expect(drop("chair/chair.obj", "wood.png")).toBe(1);
});

test("a material file dresses a mesh and its levels of detail, not an instance", async () => {
	const { editor, scene } = createSelectingEditor();
	const [near, far] = ["near", "far"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	near!.addLODLevel(100, far!);
	const before = new PBRMaterial("before", scene);
	near!.material = far!.material = before;
	const file = [join(folder, "wood.material")];
	applyAssets(editor, near!.createInstance("copy"), file);
	// Long enough for a file to be read.
	await readFile(file[0]!);
	await new Promise((resolve) => setTimeout(resolve, 50));
	expect([scene.materials, near!.material]).toEqual([[before], before]);
	applyAssets(editor, near, file);
	await expect.poll(() => [near!.material!.name, far!.material!.name]).toEqual(["wood", "wood"]);
	undo();
	expect([near!.material, far!.material]).toEqual([before, before]);
});

test("a material lives as long as a mesh wears it that undo can bring back", async () => {
	const window = createSelectingEditor();
	const { editor, scene } = window;
	const file = [join(folder, "oak.material")];
	writeFileSync(file[0]!, JSON.stringify({ customType: "KORVALE.PBRMaterial", name: "oak", uniqueId: 4711 }));
	const [wrong, right, other] = ["wrong", "right", "other"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	const dress = async (mesh: Mesh) => {
		applyAssets(editor, mesh, file);
		await expect.poll(() => mesh.material?.name).toBe("oak");
	};

	await dress(wrong!);
	undo();
	await dress(right!);
	expect(scene.materials).toEqual([right!.material]);

	window.select(right!);
	removeNodes(editor);
	await dress(other!);
	undo();
	renameObject(other!, "nothing to wear");
	undo();
	undo();
	expect(scene.materials).toEqual([right!.material]);

	undo();
	renameObject(other!, "the last step that held it is gone");
	expect(scene.materials).toEqual([]);
});

test("a sound dropped on an object stands below it, one below the tree at the top, and undo takes them away", async () => {
	const { editor, scene } = createSelectingEditor();
	const box = MeshBuilder.CreateBox("box", {}, scene);
	writeFileSync(join(folder, "wind.ogg"), "");
	FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;
	const sounds = () => scene.transformNodes.filter(isSoundNode);
	applyAssets(editor, box, [join(folder, "wind.ogg")]);
	await expect.poll(() => stack.length).toBe(1);
	applyAssets(editor, scene, [join(folder, "wind.ogg")], { onEmptyArea: true });
	await expect.poll(() => stack.length).toBe(2);
	expect(sounds().map(({ name, parent }) => [name, parent])).toEqual([
		["wind.ogg", box],
		["wind.ogg", null],
	]);
	expect(sounds()[0]!.soundRelativePath).toBe("wind.ogg");
	undo();
	undo();
	expect(sounds()).toEqual([]);
	const error = vi.spyOn(editor.layout.console, "error");
	applyAssets(editor, box, [join(folder, "gone.ogg")]);
	await expect.poll(() => error.mock.calls.length).toBe(1);
	expect(sounds()).toEqual([]);
});

test("of rows dropped on the viewport, the pressed one goes to that point and the others keep their distance; locked ones stay", () => {
	const { editor, scene, select } = createSelectingEditor();
	const parent = new TransformNode("parent", scene);
	parent.rotation.set(0.3, 1, 0.2);
	parent.scaling.set(2, 1, 3);
	const child = MeshBuilder.CreateBox("child", {}, scene);
	child.parent = parent;
	child.position.set(4, 5, 6);
	const inTurned = MeshBuilder.CreateBox("in a turned one", {}, scene);
	inTurned.parent = parent.clone("other", null, true);
	inTurned.position.set(1, 0, 0);
	const locked = MeshBuilder.CreateBox("locked", {}, scene);
	locked.metadata = { isLocked: true };
	const nodes = [parent, child, inTurned, locked];
	const places = () => nodes.map((node) => node.computeWorldMatrix(true).getTranslation());
	const before = places();
	const point = new Vector3(10, 20, 30);
	select(...nodes, scene.cameras[0]);
	dropRows(editor, { mesh: null, point }, inTurned.id);
	const way = point.subtract(before[2]!);
	for (const [index, place] of places().entries()) {
		expect(Vector3.Distance(place, index === 3 ? Vector3.Zero() : before[index]!.add(way))).toBeLessThan(1e-6);
	}
	undo();
	expect(places()).toEqual(before);
	dropRows(editor, { mesh: null, point: null });
	expect(stack).toHaveLength(1);
});
