/*
 * Checks what a click, a menu or a drop in the viewport lands on, using a NullEngine, so nothing
 * is drawn. The first test hands ready-made hits to getPickedObject. The others look from negative
 * z along the z axis and pick at the centre of the canvas, where their objects lie one behind the
 * other. The decal test depends on the order of its picks, since its picker remembers the last
 * decal.
 */
import {
	bytesPerSplat,
	FreeCamera,
	GaussianSplattingMesh,
	MeshBuilder,
	type Node,
	NullEngine,
	PickingInfo,
	Scene,
	Sprite,
	SpriteManager,
	Vector3,
} from "korvale";
import { expect, test, vi } from "vitest";
import { SceneLinkNode } from "../../../kinds/scene-link/scene-link-node.ts";
import { giveToLink } from "../../../tools/scene/contents.ts";
import { getPickedObject, pickPlace, pickSurface, ViewportPicker } from "./picking.ts";

// Vitest moves this above the imports, so whatever they load gets the support module in place of
// the shell's page.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("a click on what a link shows selects the link in the edited scene, one on what hangs below it just that", () => {
	const scene = new Scene(new NullEngine());
	const createBox = (parent: Node) => {
		const box = MeshBuilder.CreateBox("box", {}, scene);
		box.parent = parent;
		return box;
	};
	const [house, garden] = [new SceneLinkNode("house", scene), new SceneLinkNode("garden", scene)];
	garden.parent = house;
	const [roof, tree, flag] = [createBox(house), createBox(garden), createBox(house)];
	// The flag is a child of the house but isn't given to it, so it is selected itself. The tree
	// leads to the garden and from there to the house, the outermost link.
	giveToLink([roof, garden], house);
	giveToLink([tree], garden);
	const click = (pickedMesh: typeof roof) => getPickedObject(Object.assign(new PickingInfo(), { hit: true, pickedMesh }));
	expect([roof, tree, flag].map(click)).toEqual([house, house, flag]);

	// A link owns sprites by their manager, so each bird needs its own: with a shared one, the
	// gull would belong to the garden, too.
	const createSprite = () => new Sprite("bird", new SpriteManager("birds", null, 1, { width: 1, height: 1 }, scene));
	const [crow, gull] = [createSprite(), createSprite()];
	giveToLink([crow.manager], garden);
	const clickSprite = (pickedSprite: Sprite) => getPickedObject(Object.assign(new PickingInfo(), { hit: true, pickedSprite }));
	expect([crow, gull].map(clickSprite)).toEqual([house, gull]);
});

test("a click on a decal chooses that, the next one what is below; its menu stays with it, and a double click means it", () => {
	const engine = new NullEngine();
	const scene = new Scene(engine);
	scene.activeCamera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	MeshBuilder.CreateBox("wall", {}, scene);
	const decal = MeshBuilder.CreatePlane("decal", {}, scene);
	// The wall's front is at z = -0.5, so the decal is 0.0001 behind it and wins only by the
	// tolerance for decals.
	decal.position.z = -0.4999;
	decal.metadata = { decal: {} };
	const picker = new ViewportPicker();
	const pick = (choice?: "same" | "nearest") =>
		picker.pick(scene, engine.getRenderWidth() / 2, engine.getRenderHeight() / 2, choice).pickedMesh?.name;
	// A plain pick skips the decal picked last. The second one thus finds the wall and clears that
	// memory, and the third finds the decal again. "same" and "nearest" keep it remembered, so the
	// last pick reaches the wall.
	expect([pick(), pick(), pick(), pick("same"), pick("same"), pick("nearest"), pick()]).toEqual([
		"decal",
		"wall",
		"decal",
		"decal",
		"decal",
		"decal",
		"wall",
	]);
});

test("what is dropped on a captured table stands on it, or on the cup in front of that", () => {
	const engine = new NullEngine();
	const scene = new Scene(engine);
	scene.activeCamera = new FreeCamera("camera", new Vector3(0, 0, -100), scene);
	// A wall of small splats, and few others that make the blocks around them rough.
	const places = Array.from({ length: 1000 }, (_, index) => [(index % 30) / 10 - 1.5, Math.floor(index / 30) / 10 - 1.5, 0]);
	const data = new Uint8Array((places.length + 40) * bytesPerSplat).fill(255);
	const floats = new Float32Array(data.buffer);
	for (const [index, place] of [
		...places,
		...Array.from({ length: 40 }, (_, far) => [0, 60 + far, (far % 2 === 0 ? 1 : -1) * (60 + far)]),
	].entries()) {
		// Eight floats, or 32 bytes, for each splat: its place, three sizes, and 8 bytes that stay
		// 255.
		floats.set([...place, 0.1, 0.1, 0.001], index * 8);
	}
	const capture = new GaussianSplattingMesh("room", scene);
	capture.updateData(data);
	capture.scaling.set(2, 2, 2);
	const pick = () => pickPlace(scene, engine.getRenderWidth() / 2, engine.getRenderHeight() / 2);
	expect(pickSurface(scene, engine.getRenderWidth() / 2, engine.getRenderHeight() / 2).pickedPoint!.z).toBeLessThan(-0.5);
	expect([pick().pickedMesh, Math.abs(pick().pickedPoint!.z) < 0.01]).toEqual([capture, true]);
	const cup = MeshBuilder.CreateBox("cup", { size: 0.2 }, scene);
	// Its front is at z = -0.3: behind the rough block, which begins before -0.5, but in front of
	// the splats at 0. Only a second pick without splats can find it.
	cup.position.z = -0.2;
	expect(pick().pickedMesh).toBe(cup);
});

test("drops and clicks pass through a hidden roof", () => {
	const engine = new NullEngine();
	const scene = new Scene(engine);
	scene.activeCamera = new FreeCamera("camera", new Vector3(0, 0, -10), scene);
	const [roof, floor] = ["roof", "floor"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	floor!.position.z = 5;
	// pickPlace starts from pickSurface as well, so this covers drops, too.
	const pick = () => pickSurface(scene, engine.getRenderWidth() / 2, engine.getRenderHeight() / 2).pickedMesh;
	expect(pick()).toBe(roof);
	roof!.setEnabled(false);
	expect(pick()).toBe(floor);
});
