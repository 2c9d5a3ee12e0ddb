/*
 * Checks what copying does to files, folders, links and scenes, using real files in a temporary
 * folder. There, "game" is the project that receives the copies, while folders such as "other",
 * "pack" and "backup" lie outside it. A test writes its files, copies them through `copy` or
 * `bring`, and reads back the copies, the originals and often the trash. The room fixture, written
 * by `writeRoom` and checked by `readRoom`, also serves the tests of duplicating, renumbering and
 * adopting scenes.
 */
import { cp, mkdir, mkdtemp, readdir, readFile, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { AssetCopier } from "./asset-copier.ts";
import { adoptCopies } from "./load/adopt-copies.ts";
import { copyScene } from "./moves/scene-paths.ts";
import { renumberScene } from "./renumber-scene.ts";

// Vitest hoists this call above the imports, so the copier and whatever it loads get the test's
// file shell from the start.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

/**
 * Set anew before each test. `path` reads it when called, so paths must be built inside a test,
 * not at the top level.
 */
let folder = "";
const path = (name: string) => join(folder, name);
const read = async (name: string) => JSON.parse(await readFile(path(name), "utf8"));

/**
 * Text is written as it is, which allows damaged JSON or unusual spacing. Objects become JSON with
 * an indent of four.
 */
async function write(name: string, content: object | string) {
	await mkdir(dirname(path(name)), { recursive: true });
	await writeFile(path(name), typeof content === "string" ? content : JSON.stringify(content, null, 4));
}

/** All at once, as the assets browser does it. */
async function copy(...pairs: [string, string][]) {
	// A new copier for each call: it remembers the ids it has read, and would miss files that a
	// test writes in between.
	const newcomers = new AssetCopier(path("game"));
	const results = await newcomers.copyAll(pairs.map(([from, to]) => ({ from: path(from), to: path(to) })));
	// A copy that fails only shows up as a rejected result, so without this check a test would go
	// on with files missing.
	expect(results.filter(({ status }) => status === "rejected")).toEqual([]);
	return newcomers.arrived;
}

beforeEach(async () => {
	folder = await mkdtemp(join(tmpdir(), "newcomers-"));
	// The trash lies beside the project, so tests can look into it and it never turns up in
	// listings of the project.
	await mkdir(path("trash"));
	shell.trash = path("trash");
});
afterEach(async () => {
	shell.reset();
	await rm(folder, { recursive: true, force: true });
});

// Each row gives a name, an extension, a record and the fields that must become new. The 7 inside
// `content` or `blocks` must stay, although it equals the number that changes.
test.each([
	["menu", "gui", { uniqueId: 7, content: { uniqueId: 7 } }, ["uniqueId"]],
	["material", "material", { id: "wood", uniqueId: 7, shine: 1 }, ["id", "uniqueId"]],
	["effect", "npss", { id: "fire", uniqueId: 7, blocks: [{ id: 7 }] }, ["id", "uniqueId"]],
])("a copy of a %s is one of its own, and says all else that the first one says", async (_, extension, record, numbers) => {
	await write(`game/assets/a.${extension}`, record);
	await mkdir(path("game/assets/sub"));
	// Two copies of one file in a single call: the second must differ from the first copy too, not
	// just from the original. One keeps its file name in another folder, the other gets a new
	// name.
	await copy(
		[`game/assets/a.${extension}`, `game/assets/sub/a.${extension}`],
		[`game/assets/a.${extension}`, `game/assets/b.${extension}`],
	);
	const all = await Promise.all(["a", "sub/a", "b"].map((name) => read(`game/assets/${name}.${extension}`)));
	expect(all[0]).toEqual(record);
	for (const name of numbers) {
		expect(new Set(all.map((one) => one[name])).size).toBe(3);
	}
	// Takes away the ids at the top only, so nested ones still count in the comparison.
	const without = ({ id: _, uniqueId: __, ...rest }: Record<string, unknown>) => rest;
	expect(all.map(without)).toEqual(Array(3).fill(without(record)));
});

// The model names its data relative to its own folder. Copied alone from kit to town, it must
// reach back with "../kit/car.bin"; if the data comes along, "car.bin" is right again.
test.each([
	["alone", ["car.gltf"], "../kit/car.bin"],
	["with its data", ["car.gltf", "car.bin"], "car.bin"],
])("a model that is copied %s finds its data", async (_, names, expected) => {
	const model = { buffers: [{ uri: "car.bin" }] };
	await write("game/assets/kit/car.gltf", model);
	await write("game/assets/kit/car.bin", "data");
	await mkdir(path("game/assets/town"));
	await copy(...names.map((name): [string, string] => [`game/assets/kit/${name}`, `game/assets/town/${name}`]));
	expect((await read("game/assets/town/car.gltf")).buffers[0].uri).toBe(expected);
	expect(await read("game/assets/kit/car.gltf")).toEqual(model);
});

// "gone.png" doesn't exist, so its copy is rejected while the other two succeed. The copied link
// still leads to the model in kit: adjusting the path through it would write "../kit/car.bin" into
// the original, which the last line rules out.
test("a copied model finds its data though another copy fails, and the original of a link stays as it is", async () => {
	const model = { buffers: [{ uri: "car.bin" }] };
	await write("game/assets/kit/car.gltf", model);
	await write("game/assets/kit/car.bin", "data");
	await symlink(path("game/assets/kit/car.gltf"), path("game/assets/kit/link.gltf"));
	await mkdir(path("game/assets/town"));
	const copies = ["car.gltf", "link.gltf", "gone.png"].map((name) => ({
		from: path(`game/assets/kit/${name}`),
		to: path(`game/assets/town/${name}`),
	}));
	const results = await new AssetCopier(path("game")).copyAll(copies);
	expect(results.map(({ status }) => status)).toEqual(["fulfilled", "fulfilled", "rejected"]);
	expect((await read("game/assets/town/car.gltf")).buffers[0].uri).toBe("../kit/car.bin");
	expect(await read("game/assets/kit/car.gltf")).toEqual(model);
});

test("copies of files whose ids are free, or that have none, keep every byte", async () => {
	await write("game/assets/a.gui", { uniqueId: 7 });
	// Four reasons to leave a file alone: 8 is free, "{" can't be parsed, "{}" has no id, and a
	// picture isn't searched for ids, though this one holds the taken 7. The two spaces before the
	// 8 would be lost if the file were parsed and written again.
	const texts = { "new.gui": '{"uniqueId":  8}', "damaged.gui": "{", "plain.gui": "{}", "picture.png": '{"uniqueId": 7}' };
	for (const [name, text] of Object.entries(texts)) {
		await write(name, text);
		await copy([name, `game/assets/${name}`]);
		expect(await readFile(path(`game/assets/${name}`), "utf8")).toBe(text);
	}
});

test("a file that is replaced goes on being the one that scenes know", async () => {
	await write("game/assets/a.gui", { uniqueId: 7, title: "A" });
	await write("game/assets/b.gui", { uniqueId: 8, title: "B" });
	await write("backup/a.gui", { uniqueId: 7, title: "A of yesterday" });
	// The 7 in the backup is held only by the file it replaces, so it isn't taken and stays.
	await copy(["backup/a.gui", "game/assets/a.gui"]);
	expect(await read("game/assets/a.gui")).toEqual({ uniqueId: 7, title: "A of yesterday" });
	// Here 7 is taken by a.gui, which remains. The copy therefore gets the 8 of the file it
	// replaces, and scenes that refer to 8 find the new content.
	await copy(["game/assets/a.gui", "game/assets/b.gui"]);
	expect(await read("game/assets/b.gui")).toEqual({ uniqueId: 8, title: "A of yesterday" });
	expect((await readdir(path("trash"))).sort()).toEqual(["a.gui", "b.gui"]);
});

test("the copy of a link leaves the file behind it alone, and one that replaces a file without a number gets its own", async () => {
	await write("game/assets/a.gui", { uniqueId: 7 });
	await write("game/assets/plain.gui", {});
	await symlink(path("game/assets/a.gui"), path("game/assets/link.gui"));
	// The link's copy needs a new number, but writing it through the link would change a.gui, so a
	// file has to take the link's place. plain.gui has no number to pass on, so its replacement
	// gets a new one.
	await copy(["game/assets/link.gui", "game/assets/b.gui"], ["game/assets/a.gui", "game/assets/plain.gui"]);
	const numbers = await Promise.all(["a", "b", "plain"].map(async (name) => (await read(`game/assets/${name}.gui`)).uniqueId));
	expect([numbers[0], new Set(numbers).size, numbers.includes(undefined)]).toEqual([7, 3, false]);
});

test("in a folder that is copied, each file gets a number of its own", async () => {
	await write("game/assets/ui/a.gui", { uniqueId: 7 });
	await write("game/assets/ui/deep/b.gui", { uniqueId: 8 });
	await copy(["game/assets/ui", "game/assets/more"]);
	const names = ["ui/a", "ui/deep/b", "more/a", "more/deep/b"];
	const numbers = await Promise.all(names.map(async (name) => (await read(`game/assets/${name}.gui`)).uniqueId));
	// The originals keep 7 and 8, and four different numbers in all mean that both copies got new
	// ones, also in the subfolder.
	expect(numbers.slice(0, 2)).toEqual([7, 8]);
	expect(new Set(numbers).size).toBe(4);
	// No draft is left beside the copy.
	expect((await readdir(path("game/assets"))).sort()).toEqual(["more", "ui"]);
});

// Folders are merged at each level: "deep" exists on both sides and ends up with both files. Only
// wood.png is replaced, so it alone is marked `true` in `arrived` and goes to the trash, inside a
// folder named after the target. Hidden files such as .license do come along here, because the
// target isn't the assets folder itself.
test("a folder that is there already keeps what else it holds", async () => {
	await write("game/assets/textures/deep/mine.png", "mine");
	await write("game/assets/textures/wood.png", "old");
	await write("pack/textures/wood.png", "new");
	await write("pack/textures/.license", "free");
	await write("pack/textures/deep/stone.png", "stone");
	const arrived = await copy(["pack/textures", "game/assets/textures"]);
	expect([...arrived].sort()).toEqual([
		[path("game/assets/textures/.license"), false],
		[path("game/assets/textures/deep/stone.png"), false],
		[path("game/assets/textures/wood.png"), true],
	]);
	const names = ["deep/mine.png", "deep/stone.png", "wood.png"];
	const texts = await Promise.all(names.map((name) => readFile(path(`game/assets/textures/${name}`), "utf8")));
	expect(texts).toEqual(["mine", "stone", "new"]);
	expect(await readFile(path("trash/textures (replaced)/wood.png"), "utf8")).toBe("old");
	expect(await readdir(path("game/assets"))).toEqual(["textures"]);
	expect(await readdir(path("game/assets/textures"))).toEqual([".license", "deep", "wood.png"]);
});

// Hidden files are skipped when the target is the project's assets folder itself. So the foreign
// cache neither replaces the own one nor sends it to the trash.
test("a folder of another project leaves this one's books alone", async () => {
	await write("game/assets/.assets-cache.json", "own");
	await write("other/assets/.assets-cache.json", "foreign");
	await write("other/assets/wood.png", "new");
	await copy(["other/assets", "game/assets"]);
	expect(await readFile(path("game/assets/.assets-cache.json"), "utf8")).toBe("own");
	expect(await readdir(path("game/assets"))).toEqual([".assets-cache.json", "wood.png"]);
});

// Merging into the link would write into "shared". The link itself is moved away instead, and a
// real folder takes its place.
test("a link that has the name of a folder goes to the trash, and what it leads to stays as it is", async () => {
	await write("shared/wood.png", "others'");
	await write("game/assets/a.gui", {});
	await symlink(path("shared"), path("game/assets/textures"));
	await write("pack/textures/wood.png", "new");
	await copy(["pack/textures", "game/assets/textures"]);
	expect(await readFile(path("shared/wood.png"), "utf8")).toBe("others'");
	expect(await readFile(path("game/assets/textures/wood.png"), "utf8")).toBe("new");
	expect(await readlink(path("trash/textures"))).toBe(path("shared"));
});

test("links to folders are replaced as links, and what they lead to stays where it is", async () => {
	await write("pack/textures/wood.png", "new");
	// Both links lead back to a folder that holds them, so following them while copying would
	// never end.
	await symlink(".", path("pack/textures/all"));
	await symlink(path("pack"), path("pack/textures/pack"));
	await copy(["pack/textures", "game/assets/textures"]);
	// The second copy finds everything there already. The links are then replaced like files, so
	// the trash holds the same three names as the source and the target.
	await copy(["pack/textures", "game/assets/textures"]);
	const copied = ["all", "pack", "wood.png"];
	const folders = ["pack/textures", "game/assets/textures", "trash/textures (replaced)"];
	expect(await Promise.all(folders.map(async (name) => (await readdir(path(name))).sort()))).toEqual(folders.map(() => copied));
	expect(await readlink(path("game/assets/textures/all"))).toBe(".");

	// Now the source itself is a link to a folder. Its files aren't part of the copy, so a.gui
	// must keep its 7 even though b.gui in the project has the same number.
	await symlink(path("pack/textures"), path("textures"));
	await write("pack/textures/a.gui", { uniqueId: 7 });
	await write("game/assets/b.gui", { uniqueId: 7 });
	await copy(["textures", "game/assets/textures"]);
	expect((await readdir(path("pack/textures"))).sort()).toEqual(["a.gui", ...copied]);
	expect(await read("pack/textures/a.gui")).toEqual({ uniqueId: 7 });
});

/** The folder, or all that lies in it one by one: who opens a folder drags its items. */
const ways = ["as a folder", "item by item"];
async function bring(way: string, from: string, to: string) {
	if (way === "as a folder") {
		return copy([from, to]);
	}
	// The items go into one call, since references between them can only be kept if they are
	// copied together.
	await mkdir(path(to), { recursive: true });
	return copy(...(await readdir(path(from))).map((name): [string, string] => [`${from}/${name}`, `${to}/${name}`]));
}

/** A scene whose box wears a material and an effect, and which has a menu. */
async function writeRoom(folder: string): Promise<void> {
	await write(`${folder}/oak.material`, { id: "oak", uniqueId: 7 });
	await write(`${folder}/fire.npss`, { id: "fire", uniqueId: 8 });
	await write(`${folder}/title.gui`, { uniqueId: 9 });
	// Material 7 also has a file, oak.material, while 10 exists only in this scene. Their
	// textures, and the mesh below, carry the same numbers on purpose: a renumbering that replaced
	// every 7 would damage them.
	const materials = [7, 10].map((uniqueId) => ({ uniqueId, albedoTexture: { uniqueId } }));
	const multiMaterials = [{ uniqueId: 11, materialsUniqueIds: [7, 10] }];
	await write(`${folder}/my.scene/config.json`, {});
	await write(`${folder}/my.scene/meshes/box.json`, { meshes: [{ uniqueId: 7, materialUniqueId: 11 }], materials, multiMaterials });
	await write(`${folder}/my.scene/lods/box.json`, { meshes: [{ materialUniqueId: 10 }] });
	await write(`${folder}/my.scene/nodeParticleSystemSets/a.json`, { nodeParticleSystemSet: { id: "fire" } });
	await write(`${folder}/my.scene/gui/9.json`, { name: "Title" });
}

/**
 * Checks that the scene's references still fit together, whatever the numbers are now, and returns
 * those numbers for comparison. `worn` holds what also has a file: material, effect and menu, the
 * last as a file name such as "9.json". `own` and `multiMaterial` belong to the scene alone.
 */
async function readRoom(folder: string, scene = "my.scene") {
	const { meshes, materials, multiMaterials } = await read(`${folder}/${scene}/meshes/box.json`);
	const [worn, own] = materials;
	expect([meshes[0].uniqueId, worn.albedoTexture.uniqueId, own.albedoTexture.uniqueId]).toEqual([7, 7, 10]);
	expect(multiMaterials).toEqual([{ uniqueId: meshes[0].materialUniqueId, materialsUniqueIds: [worn.uniqueId, own.uniqueId] }]);
	expect((await read(`${folder}/${scene}/lods/box.json`)).meshes[0].materialUniqueId).toBe(own.uniqueId);
	const { nodeParticleSystemSet } = await read(`${folder}/${scene}/nodeParticleSystemSets/a.json`);
	const menus = await readdir(path(`${folder}/${scene}/gui`));
	return { own: own.uniqueId, multiMaterial: multiMaterials[0].uniqueId, worn: [worn.uniqueId, nodeParticleSystemSet.id, ...menus] };
}

test.each(ways)("a scene that is copied with its materials, menus and effects goes on with the copies, %s", async (way) => {
	await writeRoom("game/assets/room");
	const room = await readRoom("game/assets/room");
	await bring(way, "game/assets/room", "game/assets/b/room");
	const second = await readRoom("game/assets/b/room");
	const [oak, fire, title] = await Promise.all(
		["oak.material", "fire.npss", "title.gui"].map((name) => read(`game/assets/b/room/${name}`)),
	);
	expect(second.worn).toEqual([oak.uniqueId, fire.id, `${title.uniqueId}.json`]);
	// Each room has three values in `worn`, one own material and one multi-material: five per
	// room, so ten in all if nothing is shared.
	expect(new Set([...room.worn, ...second.worn, room.own, second.own, room.multiMaterial, second.multiMaterial]).size).toBe(10);
	expect(await readRoom("game/assets/room")).toEqual(room);
});

test("a duplicated scene has materials of its own, and shares those that have a file", async () => {
	await writeRoom("game/assets/room");
	await copyScene(path("game"), path("game/assets/room/my.scene"), path("game/assets/room/other.scene"));
	const [first, second] = [await readRoom("game/assets/room"), await readRoom("game/assets/room", "other.scene")];
	// Oak, effect and menu are still the same files, so their numbers stay. Only 10 and 11, which
	// live in the scene, get new values in the duplicate, which makes four different numbers.
	expect(second.worn).toEqual(first.worn);
	expect(new Set([first.own, second.own, first.multiMaterial, second.multiMaterial]).size).toBe(4);
});

test.each(ways)("what comes from another project to another place goes on naming what came along, and nothing else, %s", async (way) => {
	// The third name belongs to no file that is copied, so it must stay as it is, while the first
	// two lose "polyhaven/" along with their new place.
	const names = ["wood.png", "my.scene", "elsewhere.png"].map((name) => `assets/polyhaven/rock/${name}`);
	await write("other/assets/polyhaven/rock/rock.material", { uniqueId: 7, names });
	await write("other/assets/polyhaven/rock/wood.png", "wood");
	await write("other/assets/polyhaven/rock/my.scene/meshes/box.json", { names });
	await bring(way, "other/assets/polyhaven/rock", "game/assets/rock");
	const present = ["assets/rock/wood.png", "assets/rock/my.scene", names[2]];
	expect((await read("game/assets/rock/rock.material")).names).toEqual(present);
	expect((await read("game/assets/rock/my.scene/meshes/box.json")).names).toEqual(present);
	expect((await read("other/assets/polyhaven/rock/rock.material")).names).toEqual(names);
});

test("files in which git has left two versions keep both when their scene gets other numbers", async () => {
	// With the conflict markers this is no JSON, though both halves name materials. The 7 in it
	// must stay, while the same run turns the 7 in box.json into 70.
	const text = '<<<<<<< HEAD\n{"meshes":[{"materialUniqueId":7}]}\n=======\n{"meshes":[{"materialUniqueId":8}]}\n>>>>>>> main\n';
	const file = path("game/assets/room/my.scene/meshes/lamp.json");
	await writeRoom("game/assets/room");
	await writeFile(file, text);
	await renumberScene(path("game/assets/room/my.scene"), new Map([[7, 70]]));
	expect((await readRoom("game/assets/room")).worn[0]).toBe(70);
	expect(await readFile(file, "utf8")).toBe(text);
});

test("a room that was copied in a file manager has its own materials once it is opened; a mere backup is left alone", async () => {
	await writeRoom("game/assets/room");
	const first = await readRoom("game/assets/room");
	await adoptCopies(path("game"), path("game/assets/room/my.scene"));
	// A plain copy of the file system, without `AssetCopier`: the number 7 now exists in both
	// rooms, and in the backup written next.
	await cp(path("game/assets/room"), path("game/assets/b/room"), { recursive: true });
	await write("game/assets/backup/oak.material", { id: "oak", uniqueId: 7 });
	// Opening the first room again must not change the copy. Only opening the copied scene itself
	// gives its material a new number.
	await adoptCopies(path("game"), path("game/assets/room/my.scene"));
	expect((await read("game/assets/b/room/oak.material")).uniqueId).toBe(7);
	await adoptCopies(path("game"), path("game/assets/b/room/my.scene"));
	const { uniqueId } = await read("game/assets/b/room/oak.material");
	expect(uniqueId).not.toBe(7);
	expect((await readRoom("game/assets/b/room")).worn[0]).toBe(uniqueId);
	expect(await readRoom("game/assets/room")).toEqual(first);
	expect([await read("game/assets/room/oak.material"), await read("game/assets/backup/oak.material")]).toMatchObject([
		{ uniqueId: 7 },
		{ uniqueId: 7 },
	]);
});
