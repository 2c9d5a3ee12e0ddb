/*
 * Checks the rows that `SceneTree` makes from real scene objects, written out as one line of text
 * with children in brackets. Each test edits the scene, calls `show` to run an update and compares
 * the text. Since the tree lives through the whole test, a later `show` also checks that the rows
 * were carried over correctly from the earlier state. The last test compares such a tree with
 * newly made ones over a long run of random edits.
 */
import {
	FreeCamera,
	type Mesh,
	MeshBuilder,
	type Node,
	ParticleSystem,
	type PlainRecord,
	PointLight,
	type Scene,
	Skeleton,
	Sprite,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";
import { SceneLinkNode } from "../../../kinds/scene-link/scene-link-node.ts";
import { SpriteManagerNode } from "../../../kinds/sprites/sprite-manager-node.ts";
import { giveToLink } from "../../../tools/scene/contents.ts";
import type { EditorWindow } from "../../editor-window.ts";
import { getRowName } from "./label.tsx";
import { type GraphFilters, SceneTree } from "./scene-tree.ts";
import { forEachRow, type GraphTreeNode } from "./tree-node.ts";

// Vitest hoists this call above the imports, so the replacement is in place before any editor code
// loads the module.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

const everything = { search: "", showOnlyLights: false, showOnlyDecals: false, showOnlyScriptAttached: false, hideInstancedMeshes: false };

let scene: Scene;
let editor: EditorWindow;
let tree: SceneTree;

// A new tree for each test, because it remembers expanded ids and kept objects between updates.
// The editor's scene brings its own clustered light container, hence that name in many expected
// texts.
beforeEach(() => {
	({ scene, editor } = createSceneEditor());
	tree = new SceneTree();
});

/**
 * A house with a lamp in it beside a tree gives `house(lamp) tree`. A row without `childNodes`
 * gets no brackets.
 */
const list = (rows: readonly GraphTreeNode[]): string =>
	rows.map((row) => getRowName(row) + (row.childNodes ? `(${list(row.childNodes)})` : "")).join(" ");

/** The rows below the scene's own, children in brackets. */
function show(filters?: Partial<GraphFilters>): string {
	return showWith(tree, filters ? { ...everything, ...filters } : everything);
}

/** With the same filters as before, only what has changed is made anew. */
function showWith(tree: SceneTree, filters: GraphFilters): string {
	tree.update(scene, editor.layout.preview.clusteredLightContainer, filters);
	// The first row is that of the scene itself, which is there under any filter.
	return list(tree.rows.slice(1));
}

function createBox(name: string, parent: Node | null = null): Mesh {
	const box = MeshBuilder.CreateBox(name, {}, scene);
	box.parent = parent;
	return box;
}

/** An object of a kind that the engine has no class for yet. */
function createOther<T extends PlainRecord>(kind: string, name: string, values: T = {} as T) {
	// `values` is spread last, so it can replace any of the defaults.
	return { getClassName: () => kind, id: name, uniqueId: name.length, name, dispose() {}, ...values };
}

test("a search tells what it has found from the way there, and from what was selected before", () => {
	createBox("lamp", createBox("house"));
	createBox("tree");
	show({ search: "lamp" });
	// `keep` gives the tree a row although its name doesn't match; `isFound` goes by the name
	// alone, so below only the lamp counts, neither the kept tree nor the house on the way.
	tree.keep(scene.getMeshByName("tree")!);
	expect(show({ search: "lamp" })).toBe("house(lamp) tree");
	const found: string[] = [];
	forEachRow(tree.rows, (row) => tree.isFound(row) && found.push(getRowName(row)));
	expect(found).toEqual(["lamp"]);
});

test("what belongs to something else has no row", () => {
	const house = createBox("house");
	// The far house is a level of detail, the helper is marked in its metadata and the secret in
	// its reserved data. The second house is an ordinary instance, so it goes only when instances
	// are hidden.
	house.addLODLevel(100, createBox("far house"));
	house.createInstance("second house");
	createBox("helper").metadata = { notVisibleInGraph: true };
	createBox("secret", house).reservedDataStore = { hidden: true };
	expect(show()).toBe("Clustered Light Container house second house");
	expect(show({ hideInstancedMeshes: true })).toBe("Clustered Light Container house");
});

test("below a linked scene, only what the edited scene has put there has rows", () => {
	const house = new SceneLinkNode("house", scene);
	const [roof, garden] = [createBox("roof", house), new SceneLinkNode("garden", scene)];
	garden.parent = house;
	// What was given to a link has no row, with all that is below it; the flag and the lamp are
	// never given, so they show even under the linked house.
	giveToLink([roof, garden], house);
	giveToLink([createBox("tree", garden)], garden);
	expect(show()).toBe("Clustered Light Container house");
	const [lamp, flag] = [createBox("lamp"), createBox("flag", house)];
	expect(show()).toBe("Clustered Light Container house(flag) lamp");
	lamp.parent = house;
	expect(show()).toBe("Clustered Light Container house(flag lamp)");
	expect(show({ search: "lam" })).toBe("house(lamp)");
	// The unfiltered rows were set aside during the search and are taken up again, so they must
	// catch up with these moves.
	flag.parent = lamp.parent = null;
	expect(show()).toBe("Clustered Light Container house lamp flag");
});

test("sprites and particle systems that come and go leave the rows of other nodes alone", () => {
	const house = createBox("house");
	createBox("tree");
	const birds = new SpriteManagerNode("birds", scene);
	birds.buildFromImageAbsolutePath("birds.png");
	const smoke = new ParticleSystem("smoke", 1, scene);
	smoke.emitter = house;
	expect(show()).toBe("Clustered Light Container house(smoke) tree birds");
	// Holds the row object itself: `toContain` compares by identity, so the last line fails if
	// this row was rebuilt in either update.
	const [oak] = tree.rows.filter(({ nodeData }) => (nodeData as Node).name === "tree");
	const crow = new Sprite("crow", birds.spriteManager!);
	smoke.emitter = null;
	expect(show()).toBe("Clustered Light Container house tree birds(crow)");
	crow.dispose();
	smoke.emitter = house;
	expect(show()).toBe("Clustered Light Container house(smoke) tree birds");
	expect(tree.rows).toContain(oak);
});

test("a search keeps the way to what it finds; groups stand above", () => {
	const street = new TransformNode("street", scene);
	createBox("House", street);
	createBox("tree", street);
	new Skeleton("bones", "bones", scene);
	// The Skeletons group stays even with nothing found in it, while the street stays only as the
	// way to the House.
	expect(show({ search: "hou" })).toBe("Skeletons street(House)");
	expect(show({ search: "STREET" })).toBe("Skeletons street");
	expect(show({ search: "bon" })).toBe("Skeletons(bones)");
	expect(show()).toBe("Skeletons(bones) Clustered Light Container street(House tree)");
});

test("filters give flat lists, one after the other", () => {
	const lamp = new PointLight("lamp", Vector3.Zero(), scene);
	lamp.metadata = { scripts: [{ key: "flicker.ts" }] };
	createBox("crack", lamp).metadata = { decal: {} };
	new FreeCamera("eye", Vector3.Zero(), scene);
	const star = new PointLight("star", Vector3.Zero(), scene);
	star.metadata = { scripts: [{}] };
	editor.layout.preview.clusteredLightContainer!.addLight(star);
	expect(show()).toBe("Clustered Light Container(star) lamp(crack) eye");
	expect(show({ showOnlyLights: true })).toBe("lamp star");
	// The lists follow each other as lights, decals, scripted nodes, without removing duplicates:
	// both lights also have a script entry, so they come twice.
	expect(show({ showOnlyLights: true, showOnlyDecals: true, showOnlyScriptAttached: true })).toBe("lamp star crack lamp star");
});

test("particle systems stand under their emitters, sprites under their manager, GUIs in a group", () => {
	const chimney = createBox("chimney");
	new ParticleSystem("smoke", 10, scene).emitter = chimney;
	const inner = new ParticleSystem("inner", 10, scene);
	Object.assign(inner, { emitter: chimney, metadata: { notVisibleInGraph: true } });
	// Shadows the import of the same name; its sprites are a plain array that the test can change
	// directly.
	class SpriteManagerNode extends TransformNode {
		spriteManager = { sprites: [createOther("Sprite", "bird")] };
		override getClassName() {
			return "SpriteManagerNode";
		}
	}
	const birds = new SpriteManagerNode("birds", scene);
	scene.textures.push(createOther("AdvancedDynamicTexture", "menu") as never); // only its name is looked at
	expect(show()).toBe("Gui(menu) Clustered Light Container chimney(smoke) birds(bird)");
	birds.spriteManager.sprites.push(createOther("Sprite", "crow"));
	expect(show({ search: "o" })).toBe("Clustered Light Container chimney(smoke) birds(bird crow)");
	expect(tree.hasFound).toBe(true);
	// Sprites are listed under their manager without being matched, so the birds keep children and
	// thus their row. `hasFound` tests the names themselves and stays false.
	expect(show({ search: "whale" })).toBe("birds(bird crow)");
	expect(tree.hasFound).toBe(false);
});

test("selection and expansion follow the id, also to another object and over an absence", () => {
	const group = new TransformNode("group", scene);
	const box = createBox("box", group);
	// Looks at the top level and one level below, which is as deep as this test goes.
	const find = (name: string) => tree.rows.flatMap((row) => [row, ...(row.childNodes ?? [])]).find((row) => getRowName(row) === name);
	show();
	Object.assign(find("group")!, { isExpanded: true });
	Object.assign(find("box")!, { isSelected: true });
	const next = createBox("next", group);
	next.id = box.id;
	box.dispose();
	show();
	expect([find("group")!.isExpanded, find("next")!.isSelected]).toEqual([true, true]);
	// Expanded ids are remembered while a row is absent; selection passes only from the rows of
	// one update to the next.
	scene.removeTransformNode(group);
	expect(show()).toBe("Clustered Light Container");
	scene.addTransformNode(group);
	show();
	expect(find("group")!.isExpanded).toBe(true);
});

test("an object that is selected elsewhere has a row whatever is filtered, until the filters change", () => {
	const [box, lamp] = [createBox("box"), new PointLight("lamp", Vector3.Zero(), scene)];
	const instance = box.createInstance("twin");
	expect(show({ hideInstancedMeshes: true })).not.toContain("twin");
	tree.keep(instance);
	expect(show({ hideInstancedMeshes: true })).toContain("twin");
	expect(show({ showOnlyDecals: true })).toBe("");
	tree.keep(lamp);
	expect(show({ showOnlyDecals: true })).toBe("lamp");
	// Hiding instances still counts as the whole scene, so the rows that include the twin were set
	// aside and are taken up again here. They must be rebuilt, or the twin would return with them.
	expect(show({ hideInstancedMeshes: true })).not.toContain("twin");
});

test("what a search has found and the user has selected stays under another name, until they search for something else", () => {
	createBox("crane");
	const barn = createBox("barn");
	expect(show({ search: "barn" })).toBe("barn");
	// Selected rows are kept at the start of the next update with the same search, so this must be
	// set before the renamed barn is matched again.
	tree.rows.find(({ nodeData }) => nodeData === barn)!.isSelected = true;
	barn.name = "house";
	expect(show({ search: "barn" })).toBe("house");
	expect(tree.rows.find(({ nodeData }) => nodeData === barn)!.isSelected).toBe(true);
	tree.keep(createBox("New Box"));
	expect(show({ search: "barn" })).toBe("house New Box");
	expect(show({ search: "cr" })).toBe("crane");
});

test("however objects come, move and go, the rows are those of a tree made anew", () => {
	class FlockNode extends TransformNode {
		spriteManager = { sprites: [] as object[] };
		override getClassName() {
			return "SpriteManagerNode";
		}
	}
	let seed = 7;
	// A fixed seed gives the same edits in each run, so a failure can be repeated. The first draw
	// is 7 * 16807 = 117649, and 117649 % 9 = 1 picks the second step, a new group.
	const pick = (count: number) => {
		seed = (seed * 16807) % 2147483647;
		return seed % count;
	};
	// For an empty list this draws from 1, reads index 0 and gives undefined, which the steps
	// allow for.
	const any = <T>(list: readonly T[]): T | undefined => list[pick(Math.max(1, list.length))];
	const birds = [new FlockNode("birds", scene), new FlockNode("gulls", scene)];
	let count = 0;
	const steps: (() => void)[] = [
		() => createBox(`box${count}`, any(scene.meshes)),
		() => new TransformNode(`group${count}`, scene),
		() => {
			const [mesh, parent] = [any(scene.meshes), any<Node>([...scene.transformNodes, ...scene.meshes])];
			// Skips moves that would make a mesh its own ancestor.
			if (mesh && parent && mesh !== parent && !parent.isDescendantOf(mesh)) mesh.parent = parent;
		},
		() => scene.meshes.length > 12 && any(scene.meshes)?.dispose(),
		() => (new ParticleSystem(`smoke${count}`, 10, scene).emitter = any(scene.meshes) ?? null),
		() => Object.assign(any(scene.particleSystems) ?? {}, { emitter: any(scene.meshes) ?? null }),
		() => any(scene.particleSystems)?.dispose(),
		() => any(birds)!.spriteManager.sprites.push(createOther("Sprite", `bird${count}`)),
		() => any(birds)!.spriteManager.sprites.shift(),
	];
	for (; count < 400; count++) {
		any(steps)!();
		// Compares after about a third of the steps, so several edits can pile up before one
		// update has to work them in.
		if (pick(3) === 0) {
			expect(showWith(tree, everything)).toBe(showWith(new SceneTree(), everything));
		}
		// A search now and then puts the unfiltered rows aside, so that edits made meanwhile must
		// be caught up with later.
		if (pick(4) === 0) {
			show({ search: "box", showOnlyLights: pick(2) === 0 });
		}
	}
});
