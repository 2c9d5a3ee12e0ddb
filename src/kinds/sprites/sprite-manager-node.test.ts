/*
 * Checks sprite nodes and sprite map nodes on a headless engine, with a table of invented files in
 * place of the network. The tests mostly build a node from an image or atlas path, with "/game/"
 * as the root so that kept paths come out relative, then look at the node, its scene's manager
 * list or its saved record. The table is shared and the last test overwrites an atlas in it, so
 * tests that expect the first contents of birds.json must run before that one.
 */
import { NullEngine, type PlainRecord, Scene, Sprite, Texture } from "korvale";
import { expect, test, vi } from "vitest";
import { SpriteManagerNode } from "./sprite-manager-node.ts";
import { createTile, SpriteMapNode } from "./sprite-map-node.ts";

const files: Record<string, string> = {
	"/game/birds.json": JSON.stringify({ frames: { crow: { frame: { x: 0, y: 0, w: 8, h: 8 } } }, meta: { image: "birds.png" } }),
	"/game/listed.json": JSON.stringify({ frames: [{ filename: "owl", frame: { x: 8, y: 0, w: 8, h: 8 } }], meta: { image: "birds.png" } }),
	"/game/lost.json": JSON.stringify({ frames: {}, meta: { image: "lost.png" } }),
	"/game/birds.png": "",
};
// Looks the table up at each call, so rewriting an entry changes what later loads get. A path
// without an entry, such as /game/lost.png, answers 404.
vi.stubGlobal("fetch", async (url: string) => new Response(files[url], { status: url in files ? 200 : 404 }));

const createNode = () => new SpriteManagerNode("Birds", new Scene(new NullEngine()));

test("sprites are in the picture while their node and all above it are enabled, under its present name", () => {
	const node = createNode();
	const scene = node.getScene();
	const parent = new SpriteManagerNode("Above", scene);
	node.parent = parent;
	node.buildFromImageAbsolutePath("/game/birds.png", null, "/game/");
	// The list is brought up to date once per frame. Nothing renders here, so the notification
	// plays the part of a frame; without it the list would still show the former state.
	const isShown = () => {
		scene.onBeforeRenderObservable.notify(scene);
		return scene.spriteManagers.includes(node.spriteManager!);
	};
	expect(isShown()).toBe(true);
	parent.setEnabled(false);
	expect(isShown()).toBe(false);
	parent.setEnabled(true);
	node.name = "Crows";
	expect(isShown()).toBe(true);
	expect(node.spriteManager!.name).toBe("Crows");
	node.dispose();
	// No frame is needed here: disposing the node takes its manager out of the list at once.
	expect(scene.spriteManagers).toEqual([]);
});

test("an atlas gives frames whether it lists them or names them; a missing picture leaves the former sheet", async () => {
	const node = createNode();
	await node.buildFromAtlasJsonAbsolutePath("/game/birds.json", null, "/game/");
	expect(node.spriteManager?.frameNames).toEqual(["crow"]);
	await node.buildFromAtlasJsonAbsolutePath("/game/listed.json", null, "/game/");
	expect(node.spriteManager?.frameNames).toEqual(["owl"]);
	// The atlas itself can be read, but its image can't. The load throws before a manager is made,
	// so path and texture are still those of listed.json.
	await expect(node.buildFromAtlasJsonAbsolutePath("/game/lost.json", null, "/game/")).rejects.toThrow("/game/lost.png");
	expect(node.atlasJsonRelativePath).toBe("listed.json");
	expect(node.spritesheet?.name).toBe("birds.png");
});

test("of two atlases in quick succession the last one counts", async () => {
	const node = createNode();
	const first = node.createPackedSheet("/game/birds.json", null, "/game/");
	const last = node.createPackedSheet("/game/listed.json", null, "/game/");
	// The second call made the first one unwanted, which it notices after its files have arrived
	// and before it makes a manager.
	expect(await first).toBeNull();
	expect((await last)?.manager.frameNames).toEqual(["owl"]);
	// The sheet is only returned, not given to the node, and a manager stays out of the scene's
	// list until its node shows it.
	expect(node.getScene().spriteManagers).toEqual([]);
});

test("sprites of a missing atlas are saved as they were read", () => {
	const node = createNode();
	node.buildFromImageAbsolutePath("/game/birds.png", null, "/game/");
	const crow = new Sprite("Crow", node.spriteManager!);
	crow.cellRef = "crow";
	crow.metadata = { spriteAnimations: [] };
	// No file has this path, so the atlas never arrives and the sprites have to survive on what
	// the record says.
	const record: PlainRecord = { ...node.serialize(), atlasJsonRelativePath: "gone.json" };
	const read = SpriteManagerNode.Parse(record, node.getScene()) as SpriteManagerNode; // by its type
	const { id: _, uniqueId: __, ...saved } = read.serialize();
	// The trip through JSON drops undefined fields, which would otherwise have to be present in
	// the record too.
	expect(record).toMatchObject(JSON.parse(JSON.stringify(saved)));
	expect(read.spriteManager?.sprites[0]).toMatchObject({ uniqueId: crow.uniqueId, cellRef: "crow" });
});

test("scripts give a node another sheet with the sprites of the former one, another texture, or none", () => {
	const node = createNode();
	node.buildFromImageAbsolutePath("/game/birds.png", null, "/game/");
	new Sprite("Crow", node.spriteManager!).metadata = { isLoud: true };
	// 32 differs from the default of 64, which shows that settings come from the record, while the
	// picture comes from the path argument.
	const saved: PlainRecord = { ...node.spriteManager!.serialize(), cellWidth: 32 };
	node.buildFromImageAbsolutePath("/game/fish.png", saved, "/game/");
	expect(node.spriteManager).toMatchObject({ cellWidth: 32, sprites: [{ name: "Crow", metadata: { isLoud: true } }] });
	expect(node.spritesheet?.url).toBe("fish.png");
	node.spritesheet = null;
	expect(node.spriteManager).toBeNull();
	const texture = new Texture(null, node.getScene());
	// The node has no sheet at this point, so the setter first makes a manager with default
	// settings and then gives it the texture.
	node.spritesheet = texture;
	expect(node.spriteManager).toMatchObject({ texture, capacity: 1000, cellWidth: 64 });
});

test("tiles and animations keep their frames when the atlas grows", async () => {
	const frame = { x: 0, y: 0, w: 8, h: 8 };
	// The frames share one rectangle, so just their names and order tell them apart.
	const write = (...names: string[]) => {
		files["/game/birds.json"] = JSON.stringify({ frames: names.map((filename) => ({ filename, frame })), meta: { image: "birds.png" } });
	};
	write("crow", "gull");
	const node = createNode();
	await node.buildFromAtlasJsonAbsolutePath("/game/birds.json", null, "/game/");
	new Sprite("bird", node.spriteManager!).metadata = { spriteAnimations: [{ name: "fly", from: 0, to: 1 }] };
	const map = new SpriteMapNode("sky", node.getScene());
	map.tiles = [{ ...createTile("bird"), tile: 1 }];
	await map.buildFromAbsolutePath("/game/birds.json", undefined, undefined, {}, "/game/");
	const records = [node.serialize(), map.serialize()].map((record) => JSON.parse(JSON.stringify(record)));

	// The new first frame moves crow from 0 to 1 and gull from 1 to 2. The animation from 0 to 1
	// must become 1 to 2, and tile 1 must become 2.
	write("albatross", "crow", "gull");
	for (const record of records) {
		record.atlasJsonRelativePath = "/game/birds.json"; // no project is open
	}
	const readNode = SpriteManagerNode.Parse(records[0], node.getScene()) as SpriteManagerNode; // by its type
	const readMap = SpriteMapNode.Parse(records[1], node.getScene()) as SpriteMapNode;
	await readMap.whenLoaded();
	// Unlike the map, the sprite node offers no promise for the atlas of its record, hence the
	// polling.
	await expect.poll(() => readNode.spriteManager!.frameNames?.length).toBe(3);
	expect(readNode.spriteManager!.sprites[0]!.metadata).toEqual({ spriteAnimations: [{ name: "fly", from: 1, to: 2 }] });
	expect(readMap.tiles).toEqual([{ ...map.tiles[0], tile: 2 }]);
});
