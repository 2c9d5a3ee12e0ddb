/*
 * Checks that a kind of object added from outside can be saved and opened like the others, that
 * unknown classes are reported, and that saving has no side effects. The small node class Beacon
 * is registered twice: with the engine, which makes it by name, and with the editor's kinds, which
 * give it a folder. The last test lists everything it can reach from the scene before and after a
 * save, and compares both lists.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { RegisterNodeType, type Scene, TransformNode } from "korvale";
import { Flame } from "lucide-react";
import { expect, test, vi } from "vitest";
import { buildEveryKind } from "../../tests/support/every-kind.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { openScene, project, scenePath, startWithSceneFolder, trouble } from "../../tests/support/scene-folder.ts";
import { saveScene } from "../project/save/scene.ts";
import { ofClass } from "../tools/guards/class-name.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { getKind, registerKind } from "./index.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

startWithSceneFolder();

class Beacon extends TransformNode {
	power = 1;
	override getClassName() {
		return "Beacon";
	}
	override serialize() {
		// The power is no field of a TransformNode, so it is added to the record here and put back
		// by the kind's read function.
		return { ...super.serialize(), power: this.power };
	}
}
RegisterNodeType("Beacon", (name, scene) => new Beacon(name, scene as Scene));

const isBeacon = ofClass<Beacon>("Beacon");

registerKind({
	classNames: ["Beacon"],
	family: "transformNode",
	list: (scene) => scene.transformNodes.filter(isBeacon),
	file: fileForEach({
		folder: "beacons",
		words: "beacon",
		read: (record, { scene, rootUrl }) => Object.assign(TransformNode.Parse(record, scene, rootUrl) as Beacon, { power: record.power }), // by its type
	}),
	icon: Flame,
});

test("a new kind is stored and comes back under its parent", async () => {
	const { editor, scene } = createSceneEditor();
	const hill = new TransformNode("hill", scene);
	const beacon = new Beacon("beacon", scene);
	beacon.parent = hill;
	beacon.power = 7;
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	// A beacon is a transform node too, but its own kind claims it: only the hill may be stored
	// among the nodes.
	expect(await readdir(join(scenePath(), "nodes"))).toEqual([`${hill.id}.json`]);
	expect(await readFile(join(scenePath(), "beacons", `${beacon.id}.json`), "utf8")).toContain('"power": 7');

	const other = await openScene();
	// The beacon is looked up in another scene by its old id, which therefore has to survive the
	// save.
	const found = other.scene.getTransformNodeById(beacon.id)!;
	expect([found, found.parent?.name]).toEqual([expect.objectContaining({ name: "beacon", power: 7 }), "hill"]);
	expect(found).toBeInstanceOf(Beacon);
	expect(trouble(other.lines)).toEqual([]);
});

test("a class that nobody has described is reported once", () => {
	const error = vi.spyOn(console, "error").mockImplementation(() => {});
	const stranger = { getClassName: () => "Stranger" };
	// The second lookup must give the same answer without a second message, or a scene with many
	// such objects would flood the console.
	expect([getKind(stranger), getKind(stranger)]).toEqual([undefined, undefined]);
	expect(error.mock.calls).toEqual([[expect.stringContaining('"Stranger"')]]);
	error.mockRestore();
});

/** All that can be reached from the scene, value by value; functions and the engine's own links are not what a user sees. */
function describe(root: object): Map<string, unknown> {
	const values = new Map<string, unknown>();
	const seen = new Set<object>();
	const visit = (value: unknown, path: string) => {
		if (typeof value !== "object" || value === null) {
			values.set(path, value);
			return;
		}
		// Objects refer back to each other, as parents and children do. Without this the walk
		// would never end; each object is listed under the path that reaches it first.
		if (seen.has(value)) {
			return;
		}
		seen.add(value);
		// The class name stands for the object itself, so one that is replaced by an object of
		// another class counts as a change, while an equal one of the same class doesn't.
		values.set(path, Object.getPrototypeOf(value)?.constructor?.name);
		// Keys that are symbols and fields that aren't enumerable are passed over, so the build
		// state of a NodeParticleSystemSetMesh, for example, isn't compared.
		for (const [key, inner] of Object.entries(value)) {
			visit(inner, `${path}.${key}`);
		}
	};
	visit(root, "scene");
	return values;
}

test("a save reads the scene and changes nothing in it", async () => {
	const { editor, scene } = createSceneEditor();
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	// Bones turn their angles into quaternions when they are first asked where they are.
	for (const bone of scene.skeletons.flatMap(({ bones }) => bones)) {
		// Done before the first listing, as otherwise this conversion would look like a change
		// made by the save.
		bone.getLocalMatrix();
	}
	const before = describe(scene);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const after = describe(scene);
	// Paths from both listings are compared, so a value that the save added is found as well as
	// one that it removed. The result is a list of paths, so that a failure names what changed.
	expect([...new Set([...before.keys(), ...after.keys()])].filter((path) => before.get(path) !== after.get(path))).toEqual([]);
});
