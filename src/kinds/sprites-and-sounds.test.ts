/*
 * Checks sounds, sprites, sprite maps and particle effects through the editor's own edits:
 * cloning, pasting, removing, undo and changes of image or atlas. Before each test, a new window
 * gets one node of each kind below `place`. Files come from a table in memory through a stubbed
 * `fetch`. Several tests start a load and act before it ends, since these nodes fill themselves
 * later; `describe` therefore waits until everything is there before it compares.
 */
import {
	DirectionalLight,
	FreeCamera,
	MeshBuilder,
	type Node,
	NodeParticleSystemSet,
	type PlainRecord,
	type Scene,
	ShadowGenerator,
	Sprite,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../tests/support/selecting-editor.ts";
import { cloneObjects } from "../editor/edits/clone.tsx";
import { pasteCopies } from "../editor/edits/paste.ts";
import { removeNodes } from "../editor/edits/remove.ts";
import { changeAtlas, changeImage } from "../editor/layout/inspector/sprites/change-sheet.ts";
import { listWithIcons } from "../editor/layout/preview/overlays/icons.tsx";
import { isNodeVisibleInGraph } from "../tools/node/metadata.ts";
import { clearUndoRedo, onEditedObservable, redo, undo } from "../tools/undoredo.ts";
import { getKind } from "./index.ts";
import { NodeParticleSystemSetMesh } from "./particles/node-particle-system-set-mesh.ts";
import { readShadowGenerator } from "./shadow-generator.ts";
import { SoundNode } from "./sound/sound-node.ts";
import { SpriteManagerNode } from "./sprites/sprite-manager-node.ts";
import { createTile, SpriteMapNode } from "./sprites/sprite-map-node.ts";

// Vitest lifts these mocks above the imports, so the modules under test get the replacements from
// the start.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("sonner", () => ({ toast: { info() {} } }));

const frame = { x: 0, y: 0, w: 8, h: 8 };
const files: Record<string, string> = {
	"/game/map.json": JSON.stringify({ frames: { grass: { frame }, stone: { frame } }, meta: { image: "map.png" } }),
	"/game/map.png": "",
	"/game/wind.wav": "",
};
// Looks into `files` at each call, so a test can swap an atlas by changing its entry. Paths that
// aren't listed answer with 404.
vi.stubGlobal("fetch", async (url: string) => new Response(files[url], { status: url in files ? 200 : 404 }));
// With this root, "/game/wind.wav" is kept by the node as "wind.wav".
vi.mock("../tools/project-root.ts", () => ({ getProjectAssetsRootUrl: () => "/game/" }));

let window: SelectingEditor;
let place: TransformNode;

function makeGraph(): PlainRecord {
	const graph = new NodeParticleSystemSet("fire");
	graph.setToDefault();
	return graph.serialize();
}

/** One of each, below one node, and a box below each of them. */
beforeEach(async () => {
	// The undo history is shared by the whole module; steps of an earlier test would otherwise
	// still be there to undo.
	clearUndoRedo();
	window = createSelectingEditor();
	const { scene } = window;
	place = new TransformNode("place", scene);
	const wind = new SoundNode("wind", scene);
	// Awaited, so that the tests begin with a sound that is already there.
	await wind.setSoundAbsolutePath("/game/wind.wav");
	const birds = new SpriteManagerNode("birds", scene);
	birds.buildFromImageAbsolutePath("/game/map.png");
	// Cell 3 differs from the index 0 of a new sprite, so a copy that lost its cell would be
	// noticed.
	new Sprite("crow", birds.spriteManager!).cellIndex = 3;
	const meadow = new SpriteMapNode("meadow", scene);
	meadow.tiles = [createTile("grass")];
	await meadow.buildFromAbsolutePath("/game/map.json");
	const campfire = new NodeParticleSystemSetMesh("campfire", scene);
	await campfire.buildNodeParticleSystemSet(makeGraph());
	campfire.parent = place;
	for (const node of [wind, birds, meadow]) {
		node.parent = place;
		MeshBuilder.CreateBox(`box of ${node.name}`, {}, scene).parent = node;
	}
});

/** What a user sees and hears of what hangs below a node. */
async function describe(root: Node) {
	const find = <T extends Node>(kind: string) => root.getChildren((node) => node.getClassName() === kind)[0] as T;
	const [wind, birds, meadow, campfire] = [
		find<SoundNode>("SoundNode"),
		find<SpriteManagerNode>("SpriteManagerNode"),
		find<SpriteMapNode>("SpriteMapNode"),
		find<NodeParticleSystemSetMesh>("NodeParticleSystemSetMesh"),
	];
	// Copies load their files by themselves and nobody hands out a promise for that, so this asks
	// again until none of the three is null.
	await expect.poll(() => [wind.sound, meadow.spriteMap, campfire.particleSystemSet].includes(null)).toBe(false);
	// Names lose a suffix in brackets: "box of wind (Clone)" becomes "box of wind", and a copy can
	// equal its source. Sorting makes the order of children irrelevant.
	return {
		names: root
			.getDescendants(false, isNodeVisibleInGraph)
			.map(({ name }) => name.replace(/ \(.*\)/, ""))
			.sort(),
		sound: wind.soundRelativePath,
		crow: birds.spriteManager!.sprites.map(({ name, cellIndex }) => [name, cellIndex]),
		sheet: birds.spritesheet!.url,
		cells: [...meadow.spriteMap!.tileMaps[0]!.cells.slice(0, 4)],
		burning: window.scene.particleSystems.filter(({ emitter, isStarted }) => emitter === campfire && isStarted).length,
		planes: meadow.getChildren((node) => node === meadow.outputPlane).length,
	};
}

test.each([
	["cloned", () => cloneObjects(window.editor, [place], {})],
	["copied and pasted", () => pasteCopies(window.editor, [place], null, false)],
])("below a node that is %s, sounds, sprites and sprite maps are whole, and stay when the source goes", async (_, copy) => {
	// Taken before copying, while the source is the only one there.
	const before = await describe(place);
	copy();
	const clone = window.scene.transformNodes.find(({ name }) => name === "place (Clone)")!;
	expect(await describe(clone)).toEqual(before);
	// Five for each of the two trees: three boxes, the output plane of the sprite map, and the
	// campfire, which is a mesh itself.
	expect(window.scene.meshes).toHaveLength(10);
	// What the clone shares with its source by mistake would go with it here.
	place.dispose();
	expect((await describe(clone)).cells).toEqual([2, 0, 0, 0]);
});

test("a sprite map casts shadows also when it is there before the shadows of a light are loaded", () => {
	const { scene } = window;
	const meadow = scene.transformNodes.find(({ name }) => name === "meadow") as SpriteMapNode;
	// Serves only to get a valid record. It is disposed before reading, so that the light has no
	// other generator by then.
	const generator = new ShadowGenerator(8, new DirectionalLight("sun", new Vector3(0, -1, 0), scene));
	// The record names the map, not its plane, because planes are made anew at each load.
	const record = { ...generator.serialize(), renderList: [meadow.id] };
	generator.dispose();
	// The plane is there already and won't add itself later, so `readShadowGenerator` has to find
	// it through the map.
	expect(readShadowGenerator(record, scene)!.getShadowMap()!.renderList).toEqual([meadow.outputPlane]);
});

test("removed and brought back, they are the very same objects", async () => {
	// Everything in the scene hangs below `place`, so removing that one node must leave both lists
	// empty.
	const objects = () => [...window.scene.transformNodes, ...window.scene.meshes];
	const [before, look] = [objects(), await describe(place)];
	window.select(place);
	removeNodes(window.editor);
	expect(objects()).toEqual([]);
	undo();
	expect(objects()).toEqual(before);
	expect(await describe(place)).toEqual(look);
	redo();
	expect(objects()).toEqual([]);
});

test("panels show what depends on a sound once it has arrived", async () => {
	const hear = vi.fn();
	const observer = onEditedObservable.add(hear);
	onTestFinished(() => void onEditedObservable.remove(observer));
	// Not awaited yet: the next line checks that starting a load tells nobody, as there is nothing
	// new to show until the sound is set.
	const loading = new SoundNode("late", window.scene).setSoundAbsolutePath("/game/wind.wav");
	expect(hear).not.toHaveBeenCalled();
	await loading;
	expect(hear).toHaveBeenCalledOnce();
});

// Each case returns its node together with the running load, so the test can remove the node
// before the load is done.
test.each([
	[
		"sounds",
		(scene: Scene) => {
			const node = new SoundNode("late", scene);
			return [node, node.setSoundAbsolutePath("/game/wind.wav")] as const;
		},
	],
	[
		"sprite maps",
		(scene: Scene) => {
			const node = new SpriteMapNode("late", scene);
			return [node, node.buildFromAbsolutePath("/game/map.json")] as const;
		},
	],
	[
		"effects",
		(scene: Scene) => {
			const node = new NodeParticleSystemSetMesh("late", scene);
			return [node, node.buildNodeParticleSystemSet(makeGraph())] as const;
		},
	],
])("%s removed while they load bring nothing into the scene before they are back", async (_, load) => {
	const { scene } = window;
	const count = () => scene.meshes.length + scene.transformNodes.length + scene.particleSystems.length;
	// Counted before the node exists. The late result of a load must not raise this number while
	// the node is removed.
	const before = count();
	const [node, loading] = load(scene);
	window.select(node);
	removeNodes(window.editor);
	await loading;
	expect(count()).toBe(before);
	undo();
	scene.render();
	const whole = count();
	// The node itself counts at least, along with whatever its load has made.
	expect(whole).toBeGreaterThan(before);
	// Another round of redo and undo shows that the loaded things leave and return together with
	// their node.
	redo();
	expect(count()).toBe(before);
	undo();
	expect(count()).toBe(whole);
});

test("a sound that can't be played leaves the node the one that it has", async () => {
	const wind = window.scene.getNodeByName("wind") as SoundNode;
	const { sound } = wind;
	// This path isn't in `files`. Loading throws before the node lets go of its old sound, which
	// is why both sound and path stay.
	await expect(wind.setSoundAbsolutePath("/game/damaged.wav")).rejects.toThrow();
	expect([wind.sound, wind.soundRelativePath]).toEqual([sound, "wind.wav"]);
});

test("a better picture or atlas keeps the sprites that are placed", async () => {
	const birds = window.scene.getNodeByName("birds") as SpriteManagerNode;
	const read = () => birds.spriteManager?.sprites.map(({ name, cellIndex, cellRef }) => [name, cellIndex, cellRef]);
	changeImage(birds, "/game/map.png");
	expect(read()).toEqual([["crow", 3, ""]]);
	// An image has numbered cells, an atlas has names.
	await changeAtlas(birds, "/game/map.json");
	// The crow has only a number, which means nothing in an atlas, so it is gone after the change.
	expect(read()).toEqual([]);
	new Sprite("stone", birds.spriteManager!).cellRef = "stone";
	await changeAtlas(birds, "/game/map.json");
	// The name "stone" is found again in the atlas. The index stays at 0, since the sprite was
	// placed by name.
	expect(read()).toEqual([["stone", 0, "stone"]]);
	// Two of the three changes are taken back, both to the atlas. What remains is the state after
	// `changeImage`, with the crow at cell 3.
	undo();
	undo();
	expect(read()).toEqual([["crow", 3, ""]]);
});

test("sprites, their animations and tiles show the same frames of an atlas that was packed anew", async () => {
	const birds = window.scene.getNodeByName("birds") as SpriteManagerNode;
	const meadow = window.scene.getNodeByName("meadow") as SpriteMapNode;
	await changeAtlas(birds, "/game/map.json");
	const stone = Object.assign(new Sprite("stone", birds.spriteManager!), { cellRef: "stone" });
	// Animations name frames by their position in the atlas: 0 is grass and 1 is stone.
	stone.metadata = { spriteAnimations: [{ name: "roll", from: 0, to: 1 }] };
	const [grass, before] = [meadow.tiles[0]!.tile, files["/game/map.json"]!];
	expect(grass).toBe(1);
	const moved = { ...frame, x: 8 };
	// Sand now comes first and moves the others up by one: grass from 0 to 1, stone from 1 to 2.
	// The animation has to follow from 0–1 to 1–2, and the grass tile from 1 to 2. Stone also gets
	// another place in the picture.
	files["/game/map.json"] = JSON.stringify({
		frames: { sand: { frame }, grass: { frame }, stone: { frame: moved } },
		meta: { image: "map.png" },
	});
	// `files` is shared by all tests here, so the old atlas must come back even if this one fails.
	onTestFinished(() => {
		files["/game/map.json"] = before;
	});
	await Promise.all([birds.reloadAtlas(), meadow.reloadAtlas()]);
	expect(birds.spriteManager!.getCell(stone)).toEqual(moved);
	expect(stone.metadata).toEqual({ spriteAnimations: [{ name: "roll", from: 1, to: 2 }] });
	expect(meadow.tiles[0]!.tile).toBe(2);
});

test("a speaker stands where a sound is heard from", () => {
	const wind = window.scene.getNodeByName("wind") as SoundNode;
	// Never gets a file, so its sound is null and no speaker is due.
	const silent = new SoundNode("silent", window.scene);
	expect(listWithIcons(window.scene)).toContain(wind);
	expect(listWithIcons(window.scene)).not.toContain(silent);
	// The sound is still loaded, but it is now equally loud everywhere and has no place to show.
	wind.isSpatial = false;
	expect(listWithIcons(window.scene)).not.toContain(wind);
});

test("a sprite is looked at from as far away as its size needs", () => {
	const camera = new FreeCamera("eye", new Vector3(0, 0, -10), window.scene);
	const [crow] = (window.scene.getNodeByName("birds") as SpriteManagerNode).spriteManager!.sprites;
	// Away from the origin, so that a focus that ignored the sprite's position would be noticed.
	crow!.position.set(50, 0, 0);
	const distances = [10, 100].map((size) => {
		crow!.size = size;
		const { target, position } = getKind(crow)!.getFocus!(crow!, camera);
		expect(target.x).toBe(50);
		return Vector3.Distance(target, position!);
	});
	// Compares the two distances with each other: ten times the size needs ten times the distance,
	// whatever the camera's angle of view.
	expect(distances[1]! / distances[0]!).toBeCloseTo(10);
});
