/*
 * Runs edits of meshes and lamps against a real scene and compares the result with what undo and
 * redo leave behind. The tests cover levels of detail, materials, shadows, clustered lights and
 * decals. They act on a shared `window`, which is made anew before each test together with an
 * empty undo history, so the number of `undo` calls in a test matches the edits it made itself.
 */
import {
	type AbstractMesh,
	DirectionalLight,
	Mesh,
	MeshBuilder,
	PointLight,
	ShadowGenerator,
	StandardMaterial,
	TransformNode,
	Vector3,
} from "korvale";
import type { TriPlanarMaterial } from "korvale-materials";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { libraryMaterialCommands } from "../../project/material-commands.ts";
import { createDecalMesh, projectDecal, setDecalRecord } from "../../tools/mesh/decal.ts";
import { clearUndoRedo, redo, undo } from "../../tools/undoredo.ts";
import { toast } from "../../ui/toaster.tsx";
import { applyMaterialAssetToObject, applyMaterialToObject } from "./apply-material.ts";
import { assignMaterial } from "./assign-material.ts";
import { castsShadows, setCastsShadows } from "./cast-shadows.ts";
import { createMaterial } from "./create-material.ts";
import { addLevels, LevelSpacing, removeLevel } from "./levels-of-detail.ts";
import { setClustered } from "./set-clustered.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let window: SelectingEditor;

beforeEach(() => {
	clearUndoRedo();
	window = createSelectingEditor();
});

const createSphere = (name: string, segments: number) => MeshBuilder.CreateSphere(name, { segments }, window.scene);
/**
 * The farthest level comes first, and a level without a mesh is listed as `null`.
 */
const describeLevels = (mesh: Mesh) => mesh.getLODLevels().map((level) => [level.mesh?.name ?? null, level.distanceOrScreenCoverage]);

test("dropped meshes become levels by their detail, at even distances, and undo gives them back their places", () => {
	const [fine, middle, coarse] = [createSphere("fine", 12), createSphere("middle", 6), createSphere("coarse", 2)];
	const shelf = new TransformNode("shelf", window.scene);
	middle.parent = shelf;
	middle.position.x = 5;
	const book = new TransformNode("book", window.scene);
	book.parent = shelf;
	// The existing first distance, 700, becomes the step for all: 700, 1400 and 2100, with the
	// empty level staying last.
	fine.addLODLevel(700, null);
	// "coarse" is selected first and still lands behind "middle", as segments decide and not the
	// order of selection. The mesh itself and the shelf are selected too, but don't become levels.
	window.select(coarse, fine, middle, shelf);
	addLevels(window.editor, fine);
	const levels = [
		[null, 2100],
		["coarse", 1400],
		["middle", 700],
	];
	expect(describeLevels(fine)).toEqual(levels);
	// A level loses its parent and its offset, so that it lies at the origin.
	expect([middle.parent, middle.position.x]).toEqual([null, 0]);
	fine.parent = book;
	fine.position.x = 7;
	removeLevel(fine, coarse);
	// A removed level goes to where its mesh is now, not to where it was before it became a level.
	expect([coarse.parent, coarse.position.x]).toEqual([book, 7]);
	// The others close the gap: the empty level moves from 2100 to 1400.
	expect(describeLevels(fine)).toEqual([
		[null, 1400],
		["middle", 700],
	]);
	undo();
	expect(describeLevels(fine)).toEqual(levels);
	expect([coarse.parent, coarse.position.x]).toEqual([null, 0]);
	undo();
	expect(describeLevels(fine)).toEqual([[null, 700]]);
	// "middle" is again before "book", though it was hung back later. Merely setting its parent
	// would have put it last.
	expect([shelf.getChildren(), middle.position.x, middle.isBlocked]).toEqual([[middle, book], 5, false]);
});

test("a level whose file counts centimetres is as large as its mesh in metres, and undo gives it back its vertices", () => {
	// Diameters of 1 and 100 stand for metres and centimetres. The radius of the coarse sphere has
	// to shrink from 50 to 0.5.
	const [fine, coarse] = [1, 100].map((diameter) => MeshBuilder.CreateSphere(`${diameter}`, { diameter, segments: 8 }, window.scene));
	// The clone shares its geometry with the coarse sphere. Scaling these vertices in place would
	// shrink the clone as well, so the level needs a geometry of its own.
	const [copy, before] = [coarse!.clone("copy"), coarse!.geometry];
	window.select(coarse!);
	addLevels(window.editor, fine!);
	expect(coarse!.geometry!.extent![3]).toBeCloseTo(0.5);
	expect(copy!.geometry).toBe(before);
	undo();
	expect(coarse!.geometry).toBe(before);
	redo();
	expect(coarse!.geometry!.extent![3]).toBeCloseTo(0.5);
});

test("the root of a model stands for its only mesh; of several, the user is told to choose one", async () => {
	const info = vi.spyOn(toast, "info");
	onTestFinished(() => info.mockRestore());
	const tree = createSphere("tree", 12);
	const [bush, hedge] = ["bush", "hedge"].map((name) => new Mesh(name, window.scene));
	const [leaves, left, right] = ["leaves", "left", "right"].map((name) => createSphere(name, 2));
	leaves!.parent = bush!;
	// Assignments run from right to left, so "right" is hung below the hedge first. This is why
	// the message names it before "left".
	left!.parent = right!.parent = hedge!;
	window.select(hedge!);
	addLevels(window.editor, tree);
	await applyMaterialAssetToObject(window.editor, hedge, "green.material");
	expect(describeLevels(tree)).toEqual([]);
	// Twice, as adding levels and applying a material both refuse a root with several parts.
	expect(info.mock.calls.map(([text]) => text)).toEqual(Array(2).fill(expect.stringMatching(/"hedge" has several parts.*"right", "left"/)));
	window.select(bush!);
	addLevels(window.editor, tree);
	// With no level to go by, the first distance is 1000.
	expect(describeLevels(tree)).toEqual([["leaves", 1000]]);
});

test("who drops a mesh with levels of its own hears why it isn't taken", () => {
	const info = vi.spyOn(toast, "info");
	onTestFinished(() => info.mockRestore());
	const [tree, bush] = [createSphere("tree", 12), createSphere("bush", 6)];
	// Levels can't be nested, so the drop has to leave the tree as it was.
	bush.addLODLevel(700, createSphere("leaves", 2));
	window.select(bush);
	addLevels(window.editor, tree);
	expect(describeLevels(tree)).toEqual([]);
	expect(info.mock.calls.map(([text]) => text)).toEqual(['"bush" has levels of detail itself. Remove these first.']);
});

test("levels wear what their mesh wears, as they do after the scene was opened again", () => {
	const [fine, coarse] = [createSphere("fine", 12), createSphere("coarse", 2)];
	const [bricks, paint, wood] = ["bricks", "paint", "wood"].map((name) => new StandardMaterial(name, window.scene));
	fine.material = bricks!;
	coarse.material = paint!;
	window.select(coarse);
	addLevels(window.editor, fine);
	expect(coarse.material).toBe(bricks);
	applyMaterialToObject(window.editor, fine, wood!);
	expect(coarse.material).toBe(wood);
	undo();
	expect(coarse.material).toBe(bricks);
	// The first undo took back the wood, this one the adding of the level, which had replaced its
	// own paint.
	undo();
	expect(coarse.material).toBe(paint);
	redo();
	// An instance has no material of its own: the wood goes to its source, and from there to the
	// levels.
	assignMaterial(fine.createInstance("copy"), wood!);
	expect(coarse.material).toBe(wood);
});

test("a new linear distance keeps the order, and the way back to the old one restores uneven distances", () => {
	const mesh = createSphere("fine", 8);
	// "far" has more segments than "near" but stays behind it, since changing the distance doesn't
	// sort by detail.
	mesh.addLODLevel(300, createSphere("near", 2)).addLODLevel(5000, createSphere("far", 6));
	const spacing = new LevelSpacing(mesh);
	spacing.distance = 500;
	expect(describeLevels(mesh)).toEqual([
		["far", 1000],
		["near", 500],
	]);
	// Even spacing would put "far" at 600. Returning to the first distance found by `LevelSpacing`
	// brings back its 5000 instead.
	spacing.distance = 300;
	expect(describeLevels(mesh)).toEqual([
		["far", 5000],
		["near", 300],
	]);
});

test("a mesh comes back to the shadows of just those lamps that had it", () => {
	const { scene } = window;
	const [box, other] = [createSphere("box", 2), createSphere("other", 2)];
	const lists = ["sun", "moon"].map((name) => {
		const map = new ShadowGenerator(64, new DirectionalLight(name, new Vector3(0, -1, 0), scene)).getShadowMap()!;
		map.renderList = name === "sun" ? [box, other] : [other];
		// The arrays themselves and not copies, so `describe` sees what the edits do to them in
		// place.
		return map.renderList;
	});
	const describe = () => lists.map((list: AbstractMesh[]) => list.map(({ name }) => name));
	const before = describe();
	setCastsShadows(box, false);
	expect([castsShadows(box), describe()]).toEqual([false, [["other"], ["other"]]]);
	undo();
	expect(describe()).toEqual(before);
	// The box joins the moon's list at the end but isn't entered twice in the sun's. The undo
	// below therefore has to take it from the moon only.
	setCastsShadows(box, true);
	expect(describe()).toEqual([
		["box", "other"],
		["other", "box"],
	]);
	undo();
	expect(describe()).toEqual(before);
});

test("a lamp goes into the clustered container and back to its place; one with shadows stays out", () => {
	const { scene, editor } = window;
	const [first, second] = ["first", "second"].map((name) => new PointLight(name, Vector3.Zero(), scene));
	const container = editor.layout.preview.clusteredLightContainer!;
	// A copy, because the scene's own array changes when a lamp moves to the container.
	const lights = [...scene.lights];
	setClustered(editor, first!, true);
	expect([container.lights, scene.lights.includes(first!)]).toEqual([[first], false]);
	undo();
	expect([container.lights, scene.lights]).toEqual([[], lights]);
	redo();
	setClustered(editor, first!, false);
	expect(container.lights).toEqual([]);
	// From here on the lamp has shadows, and `setClustered` leaves it where it is.
	new ShadowGenerator(64, second!);
	setClustered(editor, second!, true);
	expect(container.lights).toEqual([]);
});

test("tiles from three sides are as large on a model in metres as on a box of the editor", () => {
	const model = new TransformNode("model", window.scene);
	// The wall is 4 * 100 = 400 units wide in the world. The negative axis mirrors the model and
	// must not make the tile size negative.
	model.scaling.set(-100, 100, 100);
	const wall = MeshBuilder.CreateBox("wall", { size: 4 }, window.scene);
	wall.parent = model;
	createMaterial(wall, libraryMaterialCommands.find(({ id }) => id === "add-tri-planar-material")!.make);
	expect((wall.material as TriPlanarMaterial).tileSize).toBeCloseTo(0.64);
});

test("a decal stays on its spot when it is edited after its source was moved, turned and scaled", () => {
	const wall = MeshBuilder.CreateBox("wall", { size: 100 }, window.scene);
	wall.rotation.y = 0.5;
	wall.scaling.x = 2;
	const normal = Vector3.TransformDirection(new Vector3(0, 0, -1), wall.getWorldMatrix()).normalize();
	// The wall's front face lies at z = -50, half its size of 100. Position and normal are handed
	// over in world space.
	const position = Vector3.TransformPoint(new Vector3(10, 10, -50), wall.getWorldMatrix());
	const decal = createDecalMesh(wall, { position, normal, size: new Vector3(20, 20, 20) });
	const record = { angle: 0, sizeX: 20, sizeY: 20, sizeZ: 20, meshId: wall.id, position: position.asArray(), normal: normal.asArray() };
	setDecalRecord(decal, record, wall);
	const measure = () => {
		// These bounds are in the wall's own space, so moving, turning or scaling it shouldn't
		// change them.
		const { minimum, maximum } = decal.getBoundingInfo().boundingBox;
		return [minimum, maximum].map((corner) => corner.asArray().map(Math.round));
	};
	const [low, high] = measure();
	wall.position.set(500, 0, 0);
	wall.rotation.set(1, 2, 0);
	wall.scaling.set(1, 3, 1);
	projectDecal(decal);
	expect(measure()).toEqual([low, high]);
	// The centre is at y = 10, so a height of 40 reaches from 10 - 20 = -10 to 10 + 20 = 30. The
	// width stays as measured before.
	decal.metadata!["decal"].sizeY = 40;
	projectDecal(decal);
	expect(measure()).toEqual([
		[low![0], -10, -50],
		[high![0], 30, -50],
	]);

	const { id } = decal.geometry!;
	const clone = decal.clone("clone")!;
	projectDecal(clone, decal.metadata);
	// The clone gets a geometry of its own, or projecting it would also reshape the decal it was
	// copied from. The decal keeps its geometry's id through each projection.
	expect([decal.geometry!.id, clone.geometry!.id === id]).toEqual([id, false]);
	projectDecal(decal);
	expect(decal.geometry!.id).toBe(id);
});
