/*
 * Takes sprite maps from an atlas file to their cells, without a network or a GPU. A stubbed
 * `fetch` answers from a small table of files, `load` builds each map in a scene of its own on a
 * `NullEngine`, and `readLayer` turns cells back into rows of text that look like the stage. The
 * last test starts from node records instead, where one bad atlas must not stop the others.
 */
import { NullEngine, Scene, type SpriteMap, TransformNode, Vector2, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { readSpriteMaps } from "./loading/readers/sprite-maps.ts";
import { drawTiles, fitSpriteMapOptions, loadSpriteMap, type SpriteMapTileConfiguration } from "./sprite-maps.ts";

const frame = { x: 0, y: 0, w: 8, h: 8 };
/**
 * Keys are resolved paths, so a path that is put together wrongly ends in a 404. `/secret.png`
 * does exist: "far" has to fail because of where its image lies, not because it is missing.
 */
const files: Record<string, string> = {
	"/game/map.json": JSON.stringify({ frames: { grass: { frame }, stone: { frame } }, meta: { image: "map.png" } }),
	"/game/far.json": JSON.stringify({ frames: [], meta: { image: "../secret.png" } }),
	"/game/odd.json": JSON.stringify({ frames: [{ filename: "grass" }], meta: { image: "map.png" } }),
	"/game/lost.json": JSON.stringify({ frames: [], meta: { image: "lost.png" } }),
	"/game/map.png": "",
	"/secret.png": "",
};
vi.stubGlobal("fetch", async (url: string) => new Response(files[url], { status: url in files ? 200 : 404 }));

const load = (name: string, stage = new Vector2(5, 5)) =>
	loadSpriteMap(
		"Map",
		`/game/${name}.json`,
		"/game/",
		{ layerCount: 2, stageSize: stage, outputSize: new Vector2(9, 9), colorMultiply: new Vector3(1, 1, 1) },
		new Scene(new NullEngine()),
	);

const tile = (part: Partial<SpriteMapTileConfiguration>): SpriteMapTileConfiguration => ({
	id: "",
	name: "",
	layer: 0,
	position: { x: 0, y: 0 },
	repeatCount: { x: 0, y: 0 },
	repeatOffset: { x: 0, y: 0 },
	tile: 0,
	...part,
});

/** From the top row down; frames by their index in the atlas. */
const readLayer = (map: SpriteMap, layer: number) => {
	const { x, y } = map.options.stageSize;
	const { cells } = map.tileMaps[layer]!;
	return Array.from({ length: y }, (_, row) =>
		Array.from({ length: x }, (_, column) => `${cells[((y - 1 - row) * x + column) * 4]! - 1}`)
			.join("")
			.replaceAll("-1", "."),
	);
};

test("tiles are repeated with gaps, later ones lie over earlier ones, and what isn't there draws nothing", async () => {
	const map = await load("map");
	drawTiles(map, [
		tile({ repeatCount: { x: 2, y: 0 }, repeatOffset: { x: 1, y: 0 } }),
		tile({ position: { x: 3, y: 1 }, repeatCount: { x: 1e9, y: 1e9 } }),
		tile({ position: { x: 4, y: 1 }, tile: 1 }),
		tile({ position: { x: 0, y: 4 }, tile: 7 }),
		tile({ position: { x: 0, y: 4 }, tile: 1, layer: 1 }),
		tile({ layer: 6 }),
	]);
	// The first tile has a step of 2 and fills columns 0, 2 and 4. The second stops at the edge of
	// the stage despite its 1e9 copies, and the third covers its cell at column 4, row 1. There is
	// no frame 7, so that tile is skipped.
	expect(readLayer(map, 0)).toEqual(["0.0.0", "...01", "...00", "...00", "...00"]);
	expect(readLayer(map, 1)).toEqual([".....", ".....", ".....", ".....", "1...."]);
});

test.each([
	["far", "outside the project"],
	["odd", "not a sprite atlas"],
	["lost", "Cannot find the associated image"],
])("an atlas that can't be used is refused: %s", async (name, reason) => {
	await expect(load(name)).rejects.toThrow(reason);
});

test("sizes that come up while somebody drags give a map all the same", () => {
	const fitted = fitSpriteMapOptions({
		layerCount: 0,
		stageSize: new Vector2(0, 2.6),
		outputSize: new Vector2(-4, Number.NaN),
		colorMultiply: new Vector3(1, 1, 0),
	});
	// 0 and NaN are falsy after rounding and become 1, -4 is raised to 1, and 2.6 is rounded to 3.
	expect(fitted).toMatchObject({ layerCount: 1, stageSize: { x: 1, y: 3 }, outputSize: { x: 1, y: 1 } });
});

test("games show the maps of their nodes, and go on without an atlas", async () => {
	const error = vi.spyOn(console, "error").mockImplementation(() => {});
	const scene = new Scene(new NullEngine());
	const nodes = ["map", "lost"].map((name) => {
		const node = new TransformNode(name, scene);
		return { ...node.serialize(), isSpriteMap: true, atlasJsonRelativePath: `${name}.json`, tiles: [tile({ tile: 1 })], options: {} };
	});
	await readSpriteMaps({ scene, record: { transformNodes: nodes }, rootUrl: "/game/" });
	expect(scene.meshes.map(({ parent }) => parent?.name)).toEqual(["map"]);
	// Once, for "lost"; the map of the other node is there regardless.
	expect(error).toHaveBeenCalledOnce();
	error.mockRestore();
});
