/*
 * Checks three parts of the navigation mesh editor separately: reading a stored configuration,
 * selecting by click, and finding the meshes that count for a scene. The first two work on plain
 * values from tables, with one row for each case. The last builds a small scene in a NullEngine,
 * with an imported model, a level of detail and a linked scene.
 */
import { Mesh, MeshBuilder, NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { SceneLinkNode } from "../../../kinds/scene-link/scene-link-node.ts";
import { giveToLink } from "../../../tools/scene/contents.ts";
import { createNavMeshConfiguration, readNavMeshConfiguration } from "./configuration.ts";
import { getSolidMeshes, isSceneOf } from "./meshes.ts";
import { selectByClick } from "./selection.ts";

// Each row has a title, the stored value and the faults expected in order. Entries are counted
// from 1, so the null at index 1 is reported as entry 2.
test.each<[string, unknown, string[]]>([
	["nothing", undefined, ["the whole file"]],
	["a list", [1], ["the whole file"]],
	["no lists", { navMeshParameters: { cs: 20 } }, ["staticMeshes", "obstacleMeshes"]],
	["text for numbers", { ...createNavMeshConfiguration(), navMeshParameters: { cs: "20", ch: 2 } }, ["cs"]],
	[
		"a damaged entry",
		{ ...createNavMeshConfiguration(), staticMeshes: [{ id: "a", enabled: true }, null, { id: 7 }] },
		["entry 2 of staticMeshes", "entry 3 of staticMeshes"],
	],
	["all that a new folder has", createNavMeshConfiguration(), []],
])("of a file that holds %s the sound part is taken, and the rest is named", (_, stored, expected) => {
	const { configuration, faults } = readNavMeshConfiguration(stored);
	expect(faults).toEqual(expected);
	// The row with a stored 20 keeps it, and the others end with the default of 10, also where the
	// text "20" is refused.
	expect(configuration.navMeshParameters.cs).toBeGreaterThanOrEqual(10);
	// None of the stored values has isolatedAreas, so the defaults apply, and their absence isn't
	// listed as a fault.
	expect(configuration.isolatedAreas).toEqual({ remove: true, minimumArea: 200_000 });
	expect([...configuration.staticMeshes, ...configuration.obstacleMeshes].every(({ id }) => typeof id === "string")).toBe(true);
});

test("values that this version doesn't know are kept", () => {
	// maxEdgeLen isn't among the parameters checked as numbers, and `note` is no known field. Both
	// must come through unchanged.
	const stored = { ...createNavMeshConfiguration(), navMeshParameters: { cs: 10, maxEdgeLen: 4 }, note: "mine" };
	expect(readNavMeshConfiguration(stored).configuration).toMatchObject({ note: "mine", navMeshParameters: { maxEdgeLen: 4 } });
});

const plain = { toggle: false, range: false };

// Each letter is an entry, and the order of the letters is the order of selection. With "db" and
// Shift on "e" the span runs from b, the last selected; d and b keep their places, and c and e are
// added behind them.
test.each([
	["a click selects one alone", "bd", "a", plain, "a"],
	["Ctrl adds and takes away", "bd", "b", { toggle: true, range: false }, "d"],
	["Shift spans from the last selected", "db", "e", { toggle: false, range: true }, "dbce"],
	["Shift alone selects one", "", "c", { toggle: false, range: true }, "c"],
	["Shift spans from the first when the last selected has gone", "x", "b", { toggle: false, range: true }, "xab"],
])("%s", (_, selected, clicked, keys, result) => {
	expect(selectByClick([..."abcde"], [...selected], clicked, keys).join("")).toBe(result);
});

test("of an imported model, whose root is empty, its own meshes are listed, and only they make a scene that of a navigation mesh", () => {
	const scene = new Scene(new NullEngine());
	const [root, wall, empty] = [new Mesh("root", scene), MeshBuilder.CreateBox("wall", {}, scene), new Mesh("empty", scene)];
	const far = MeshBuilder.CreateBox("far wall", {}, scene);
	wall.parent = far.parent = root;
	// This makes the far wall a coarser level of the wall, so it must not be listed as a mesh of
	// its own.
	wall.addLODLevel(5000, far);
	// A linked scene can hang below, too.
	const link = new SceneLinkNode("house", scene);
	const door = MeshBuilder.CreateBox("door", {}, scene);
	link.parent = root;
	door.parent = link;
	giveToLink([door], link);
	// The door belongs to the linked scene, so it alone doesn't count as this scene; together with
	// the wall it does.
	expect([[door], [door, wall]].map((entries) => isSceneOf(scene, entries))).toEqual([false, true]);
	// The empty root is replaced by the wall below it, without the door of the link. An empty mesh
	// with nothing below it stands for itself.
	expect([root, wall, empty].map((mesh) => getSolidMeshes(mesh).map(({ name }) => name))).toEqual([["wall"], ["wall"], ["empty"]]);
});
