/*
 * Pins down which values can be written to an object through a dotted path, and which are refused
 * with what reason. Each test starts from a fresh scene in which box, material, lamp and a GUI
 * image are joined, so that paths can lead from one object into another. One table covers accepted
 * values and how they are stored, a second the refusals; the remaining tests cover unknown names,
 * linked scenes and texture slots.
 */
import { type Mesh, MeshBuilder, type Node, PBRMaterial, PointLight, type Scene, Texture, Vector3 } from "korvale";
import { AdvancedDynamicTexture, Image } from "korvale-gui";
import { beforeEach, expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { SceneLinkNode } from "../kinds/scene-link/scene-link-node.ts";
import { giveToLink } from "../tools/scene/contents.ts";
import { checkTextureSlot, deepSet, deepSetAll, readPath } from "./properties.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

let scene: Scene;
let box: Mesh;
let paint: PBRMaterial;
let lamp: PointLight;
/**
 * A function, because the tables are built before beforeEach has made any object; each test looks
 * its target up by name when it runs.
 */
const targets = (): Record<string, object> => ({ box, paint, lamp, scene });

beforeEach(() => {
	scene = createSceneEditor().scene;
	box = MeshBuilder.CreateBox("box", {}, scene);
	// The scripts entry is what the refusals about attached scripts rely on, also the one for
	// replacing the whole metadata with {}. The lamp has none, so it may take a new metadata
	// record.
	box.metadata = { tags: ["a", "b"], scripts: [{ key: "turn.ts", enabled: true }] };
	paint = new PBRMaterial("paint", scene);
	paint.bumpTexture = new Texture(null, scene);
	// Comes after the bump texture, so it is the scene's texture number 1, and the image is
	// reached as "textures.1.root.children.0.source".
	AdvancedDynamicTexture.CreateFullscreenUI("menu", true, scene).root.add(new Image("logo"));
	lamp = new PointLight("lamp", Vector3.Zero(), scene);
	// Lets paths such as "parent.metadata.scripts" pass from the box into the lamp.
	box.parent = lamp;
});

/** As a file holds it. */
const plain = (value: unknown) => (value as { asArray?(): unknown } | null)?.asArray?.() ?? value;

test.each<[target: string, path: string, value: unknown, stored: unknown]>([
	["box", "position", [1, 2], [1, 2, 0]],
	["box", "position.x", 5, 5],
	["box", "rotationQuaternion", [0, 0, 0.5], [0, 0, 0.5, 1]],
	["box", "rotationQuaternion", null, null],
	["box", "isVisible", false, false],
	["box", "parent", null, null],
	["box", "speed", 3, 3],
	["box", "wind", [1, 2, 3], [1, 2, 3]],
	["box", "sizes", [1, 2], [1, 2]],
	["box", "metadata.tags", ["x", "y", "z"], ["x", "y", "z"]],
	["box", "metadata.place", [1, 2, 3], [1, 2, 3]],
	["paint", "albedoColor", [1, 0.5], [1, 0.5, 0]],
	["paint", "albedoTexture", null, null],
	["paint", "useAlphaFromAlbedoTexture", true, true],
	["paint", "clearCoat.isEnabled", true, true],
	["lamp", "diffuse", [1, 0, 0, 0.5], [1, 0, 0]],
	["lamp", "metadata", { price: 5 }, { price: 5 }],
	["box", "metadata.source", "a lantern", "a lantern"],
	["scene", "clearColor", [0, 0, 0], [0, 0, 0, 1]],
	["scene", "fogMode", 3, 3],
])("%s takes %s = %j", (target, path, value, stored) => {
	// Lists are fitted to the type of the property: [1, 2] for a position is stored as [1, 2, 0],
	// [0, 0, 0.5] for a quaternion gets 1 as its fourth number, and the fourth number given for
	// the lamp's color is dropped. A name the box doesn't know, such as "sizes", keeps its list as
	// given.
	deepSet(targets()[target]!, path, value);
	expect(plain(readPath(targets()[target]!, path))).toEqual(stored);
	// Draws a frame with the new value, so a value that is stored well but makes rendering throw
	// fails here.
	scene.render();
});

test.each<[target: string, path: string, value: unknown, reason: string]>([
	["box", "position", "left", "it takes a list of numbers (Vector3)."],
	["box", "position", { x: 1 }, "it takes a list of numbers (Vector3)."],
	["box", "position.x", "1", "it takes a number."],
	["scene", "fogMode", "linear", "it takes a number."],
	["lamp", "intensity", [1, 2, 3], "it takes a number."],
	["box", "isVisible", "false", "it takes true or false."],
	["box", "name", 5, "it takes a text."],
	["box", "rotationQuaternion", 1, "it takes a list of numbers (Quaternion)."],
	["box", "scaling", null, "it takes a list of numbers (Vector3)."],
	["box", "parent", "lamp", "it leads to another object."],
	["box", "physicsAggregate", { mass: 1 }, "it leads to another object."],
	["box", "material", "paint", "it leads to another object."],
	["paint", "albedoTexture", "wood.png", "it leads to another object."],
	["paint", "clearCoat", null, "it is an object of its own."],
	["paint", "bumpTexture.url", "https://evil.example/?secret", "it is the address of a file"],
	["paint", "bumpTexture.name", "https://evil.example/?secret", "it is the address of a file"],
	["scene", "textures.1.root.children.0.source", "https://evil.example/?secret", "it is the address of a file"],
	["scene", "activeCamera", null, "it is an object of its own."],
	["box", "isEnabled", "false", "it takes true or false."],
	["box", "id", "../box", "its file is named by it"],
	["box", "name", null, "it takes a text."],
	["box", "doNotSerialize", true, "the next save would drop the object."],
	["box", "hasThinInstances", true, "it can only be read."],
	["scene", "meshes", [], "it is a list of objects"],
	["scene", "lights", "none", "it is a list of objects"],
	["box", "getClassName", 1, '"getClassName" is a method, not a property.'],
	["box", "position.copyFrom", 1, '"copyFrom" is a method, not a property.'],
	["box", "material.albedoColor", [1, 0, 0], "parent object is null or undefined."],
	["box", "skeleton.bones.length", 1, '"skeleton" is null or undefined.'],
	["box", "name.length", 1, '"name" has no properties.'],
	["box", "__proto__.name", "x", "the object has no such value."],
	["box", "constructor", "x", "the object has no such value."],
	["box", "metadata.scripts", [], "scripts are attached"],
	["box", "metadata.scripts.0.enabled", false, "scripts are attached"],
	["lamp", "metadata", { scripts: [] }, "scripts are attached"],
	["box", "parent.metadata.scripts", [], "scripts are attached"],
	["scene", "metadata.scripts", [], "scripts are attached"],
	["box", "metadata", {}, "with it the scripts would go."],
	["lamp", "metadata", 5, "it takes a record."],
])("%s refuses %s = %j", (target, path, value, reason) => {
	// Snapshots of box and lamp as text, to show that a refused write left neither of them half
	// changed.
	const read = () => [box, lamp].map((node: Node) => JSON.stringify(node.serialize()));
	const before = read();
	// toThrow with a string looks for a part of the message, so a reason in the table may be just
	// its beginning.
	expect(() => deepSet(targets()[target]!, path, value)).toThrow(`Cannot set property "${path}": ${reason}`);
	expect(read()).toEqual(before);
	scene.render();
});

test("names that an object doesn't know are told", () => {
	const properties = { roughnes: 1, roughness: 1, albedoTexture: null, "clearCoat.thicknes": 1, "metadata.price": 5 };
	paint.metadata = {};
	// "albedoTexture" is known although it holds null, and metadata may take any name, so "price"
	// isn't reported. Only the two misspelled names are, the nested one with its full path.
	expect(deepSetAll(paint, properties)).toEqual({ unknownProperties: ["roughnes", "clearCoat.thicknes"] });
	expect(deepSetAll(paint, { alpha: 1 })).toEqual({});
});

test("what belongs to a linked scene is not reached from elsewhere", () => {
	// Only the lamp is handed to the link. The box stays the scene's own, so the refusal must come
	// from a step along the path, not from the object it starts at.
	giveToLink([lamp], new SceneLinkNode("yard", lamp.getScene()));
	expect(() => deepSet(box, "parent.intensity", 5)).toThrow("belongs to a linked scene");
	expect(lamp.intensity).toBe(1);
});

test("a texture goes where one belongs", () => {
	for (const name of ["albedoTexture", "clearCoatPicture"]) {
		expect(() => checkTextureSlot(paint, name)).not.toThrow();
	}
	for (const name of ["albedoColor", "alpha", "metadata", "name", "dispose", "constructor", "__proto__", "", undefined]) {
		// The second argument of expect names the failing entry, which the loop would otherwise
		// leave open. The list mixes properties of other types, a method, inherited names, an
		// empty name and none at all.
		expect(() => checkTextureSlot(paint, name), String(name)).toThrow("is not a texture property");
	}
});
