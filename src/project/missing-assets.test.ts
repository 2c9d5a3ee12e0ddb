/*
 * Checks what happens to a scene when files that it refers to are missing, damaged or removed. The
 * first two tests break something on disk, open the scene, save it twice and compare the folder,
 * then mend the files and open it again. This shows that saving loses nothing that couldn't be
 * loaded. The last test asks which files of a project use given assets. All of them work on real
 * files in a project folder, with only the desktop shell and the progress display replaced.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FileReading, type PlainRecord, type TransformNode } from "korvale";
import sharp from "sharp";
import { afterEach, expect, test, vi } from "vitest";
import {
	compare,
	createScene,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithOpenProject,
	trouble,
} from "../../tests/support/scene-folder.ts";
import type { NodeParticleSystemSetMesh } from "../kinds/particles/node-particle-system-set-mesh.ts";
import type { SpriteManagerNode } from "../kinds/sprites/sprite-manager-node.ts";
import type { SpriteMapNode } from "../kinds/sprites/sprite-map-node.ts";
import { onConsoleLineObservable } from "../tools/console-lines.ts";
import { findUsers } from "./asset-references.ts";

// Vitest moves these calls above the imports, so modules that import the shell get the replacement
// from the start.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithOpenProject();
afterEach(() => {
	// The first test sets this global reader, which would otherwise stay in place for the tests
	// after it.
	FileReading.read = null;
});

const readRecord = async (name: string): Promise<PlainRecord> => JSON.parse(await readFile(join(scenePath(), name), "utf8"));

/** What a scene folder says of these objects beyond what they have in the fixture. */
const changed: Record<string, PlainRecord> = {
	"soundNodes/wind.json": { soundRelativePath: "assets/wind.wav", volume: 0.5 },
	"sprite-managers/birds.json": { atlasJsonRelativePath: "assets/tiles.json" },
	"sprite-maps/meadow.json": {
		atlasJsonRelativePath: "assets/tiles.json",
		options: { layerCount: 2, stageSize: [4, 3], outputSize: [40, 30], colorMultiply: [1, 0.5, 1] },
	},
};

const frame = { x: 0, y: 0, w: 1, h: 1 };
/**
 * Both frames cover the same single pixel and are named "1" and "2". The image path is relative to
 * the atlas, so "../../secret.png" in the assets folder leads to a file beside the project folder.
 */
const writeAtlas = (image: string) =>
	writeFile(
		join(project(), "assets/tiles.json"),
		JSON.stringify({ frames: [1, 2].map((name) => ({ filename: `${name}`, frame })), meta: { image } }),
	);

// Sprites know their image without the atlas, maps don't.
const both = ["Birds", "Meadow"];

// Each row has a title, the names of the objects that must complain, what their complaint must
// match, and a function that does the damage.
test.each<[string, string[], RegExp, () => unknown]>([
	["an atlas that is missing", both, /assets\/tiles\.json/, () => {}],
	["a damaged atlas", both, /assets\/tiles\.json/, () => writeFile(join(project(), "assets/tiles.json"), '{ "frames": [')],
	[
		"an atlas without frames",
		both,
		/assets\/tiles\.json" is not a sprite atlas/,
		() => writeFile(join(project(), "assets/tiles.json"), "{}"),
	],
	["an atlas whose picture is missing", ["Meadow"], /assets\/tiles\.png/, () => writeAtlas("tiles.png")],
	[
		"an atlas whose picture lies outside the project",
		["Meadow"],
		/assets\/tiles\.json" lies outside/,
		() => writeAtlas("../../secret.png"),
	],
])(
	"%s is named, like a missing sound; all survives every save, and shows again once the files are mended",
	async (_, names, complaint, harm) => {
		await createScene();
		await harm();
		for (const [name, values] of Object.entries(changed)) {
			// The new values come last in the spread, so they win over those of the fixture, and
			// the rest of the record stays.
			await writeFile(join(scenePath(), name), JSON.stringify({ ...(await readRecord(name)), ...values }, null, 4));
		}
		const failures: string[] = [];
		// Added before the scene opens, so that no complaint is missed.
		onConsoleLineObservable.add(({ text }) => failures.push(text));
		// The copy into a new `Uint8Array` matters: a Node buffer can be a view into a larger
		// pool, and its `buffer` would then hold more than the file.
		FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;

		const { scene, save, lines } = await openScene();
		// Opening itself reports nothing. The complaints about assets arrive later on the console,
		// which is why the next checks poll.
		expect(trouble(lines)).toEqual([]);
		const failuresOf = (name: string) => failures.filter((failure) => failure.includes(`"${name}"`)).join("\n");
		await expect.poll(() => failuresOf("Wind")).toContain("assets/wind.wav");
		for (const name of names) {
			await expect.poll(() => failuresOf(name)).toMatch(complaint);
		}
		const before = await Promise.all(Object.keys(changed).map(readRecord));
		// Moving the objects makes their records differ from the files, so the saves have to write
		// them again instead of leaving them alone.
		for (const id of ["wind", "birds", "meadow"]) {
			(scene.getNodeById(id) as TransformNode).position.x = 7;
		}
		// The second save starts from what the first one wrote, so a loss that only shows on
		// repetition is caught too.
		expect([await save(), await save()]).toEqual([true, true]);
		const after = await Promise.all(Object.keys(changed).map(readRecord));
		// Where the atlas can be read, sprites and tiles also know the names of their frames.
		const withoutNames = (records: PlainRecord[]) =>
			JSON.parse(JSON.stringify(records, (key, value) => (key === "frameNames" ? undefined : value)));
		expect(withoutNames(after)).toEqual(before.map((record) => ({ ...record, position: [7, 0, 0] })));

		await writeAtlas("tiles.png");
		await sharp({ create: { width: 2, height: 1, channels: 3, background: "red" } }).toFile(join(project(), "assets/tiles.png"));
		const reopened = await openScene();
		const meadow = reopened.scene.getNodeById("meadow") as SpriteMapNode;
		const birds = reopened.scene.getNodeById("birds") as SpriteManagerNode;
		// The width of 4 comes from the `stageSize` of [4, 3] written above, and the names "1" and
		// "2" from the atlas. So the values that survived the saves are in use again.
		await expect.poll(() => [meadow.spriteMap?.options.stageSize.x, birds.spriteManager?.frameNames]).toEqual([4, ["1", "2"]]);
		expect(await reopened.save()).toBe(true);
		expect(withoutNames(await Promise.all(Object.keys(changed).map(readRecord)))).toEqual(withoutNames(after));
	},
);

test("an effect with an unknown block is named and stays in the folder, and burns again once it is mended", async () => {
	const { saved } = await createScene();
	const name = "nodeParticleSystemSets/campfire.json";
	const record = await readRecord(name);
	const { blocks } = record.nodeParticleSystemSet;
	const dream = { customType: "KORVALE.Dream", id: 99, name: "Dream" };
	// Only the list of blocks grows. The text is kept, because the file is later compared with it.
	const damaged = JSON.stringify({ ...record, nodeParticleSystemSet: { ...record.nodeParticleSystemSet, blocks: [...blocks, dream] } });
	await writeFile(join(scenePath(), name), damaged);

	const { scene, save, lines } = await openScene();
	// Exactly one line of trouble is expected, naming both file and block. The `s` flag lets the
	// dot match line breaks between them.
	expect(trouble(lines)).toEqual([expect.stringMatching(/campfire\.json.*Dream/s)]);
	// The effect is left out of the scene, but the other objects still load.
	expect([scene.getNodeById("campfire"), scene.getNodeById("birds")?.name]).toEqual([null, "Birds"]);
	expect([await save(), await save()]).toEqual([true, true]);
	// The file must be neither deleted nor rewritten, although the scene has no object for it.
	expect(compare({ ...saved, [name]: damaged }, await readFolder())).toEqual([]);

	// Latin-1 writes one byte for each character up to code 255, where UTF-8 would write two for
	// those above 127.
	await writeFile(join(scenePath(), name), saved[name]!, "latin1");
	const mended = await openScene();
	const campfire = mended.scene.getNodeById("campfire") as NodeParticleSystemSetMesh;
	await expect.poll(() => campfire.particleSystemSet?.systems.length).toBeGreaterThan(0);
	expect(await mended.save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("after removing an asset, users are told what uses it", async () => {
	await createScene();
	const wood = { diffuseTexture: { name: "assets/wood.png" } };
	await writeFile(join(project(), "assets/board.material"), JSON.stringify(wood));
	await writeFile(join(scenePath(), "gui/7.json"), JSON.stringify({ relativePath: "menus/pause.gui", name: "Pause" }));
	await mkdir(join(project(), "materials"));
	await writeFile(join(project(), "materials/floor.material"), JSON.stringify({ diffuseTexture: { name: "assets/floor.png" } }));
	await mkdir(join(project(), "src"));
	await writeFile(join(project(), "src/menu.ts"), 'show("assets/logo.png")');
	const find = (...names: string[]) =>
		findUsers(
			project(),
			names.map((name) => join(project(), name)),
		);
	// A use inside a scene's folder is reported as the scene, not as the single JSON file. The
	// results for several assets come in one list.
	expect(await find("assets/wood.png", "assets/sky.env")).toEqual(["assets/board.material", "assets/main.scene"]);
	// A path in a string of source code counts as a use, like one in a material.
	expect(await find("assets/floor.png", "assets/logo.png")).toEqual(["materials/floor.material", "src/menu.ts"]);
	expect(await find("src/turn.ts")).toEqual(["assets/main.scene"]);
	// "assets/wood" is only the beginning of "assets/wood.png", so it doesn't match, and nothing
	// refers to the board material.
	expect(await find("assets/wood", "assets/board.material")).toEqual([]);
	// The GUI's record says "menus/pause.gui", without the assets folder, and must be found all
	// the same.
	expect(await find("assets/menus/pause.gui")).toEqual(["assets/main.scene"]);
});
