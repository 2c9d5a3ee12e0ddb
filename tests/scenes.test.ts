/*
 * Checks what a save writes into the scene folder and what a later start reads back from it. Tests
 * open a copy of a fixture in the real application, act on it by keyboard or through the objects
 * of its preview, save, and look at the files. Two states of the folder are reduced to the names
 * of files that differ, two preview images to a share of values that differ. Tests about
 * interrupted saves watch the .save folder, which a running save fills, to choose the moment at
 * which they strike.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Mesh } from "korvale";
import sharp from "sharp";
import { expect, test } from "vitest";
import { openFixture, TestApplication } from "./support/application.ts";
import { startRegistry } from "./support/registry.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

/** Every file of the open scene but its preview image, a character for each byte. */
function readScene(editor: TestWindow): Record<string, string> {
	const folder = join(editor.projectFolder, "assets/main.scene");
	const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
	// The order lasts into the keys of the record, so two states can be compared by their key
	// lists, too.
	const names = files.map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1)).sort();
	return Object.fromEntries(
		names.filter((name) => name !== "preview.png").map((name) => [name, readFileSync(join(folder, name), "latin1")]),
	);
}

/**
 * Takes the names of both sides, so a file that exists on one side alone is undefined on the other
 * and counts as changed. The result is sorted, and the lists that tests expect have to be in that
 * order.
 */
const compare = (before: Record<string, string>, after: Record<string, string>) =>
	[...new Set([...Object.keys(before), ...Object.keys(after)])].filter((name) => before[name] !== after[name]).sort();

/** The preview image that each save draws anew, without details: particles fly as they like. */
async function readPicture(editor: TestWindow): Promise<Buffer> {
	const file = join(editor.projectFolder, "assets/main.scene/preview.png");
	// The old image goes first; otherwise its mere existence would end the poll below before a new
	// one is drawn.
	rmSync(file, { force: true });
	await editor.save();
	await expect.poll(() => existsSync(file)).toBe(true);
	// Without alpha this makes 64 × 36 × 3 = 6912 bytes whatever the size of the image, so two
	// pictures match index by index.
	return sharp(file).removeAlpha().resize(64, 36, { fit: "fill" }).raw().toBuffer();
}

/** The share of pixels that differ so much that anybody sees it. */
const comparePictures = (a: Buffer, b: Buffer) => a.filter((value, index) => Math.abs(value - b[index]!) > 24).length / a.length;

test("a scene is saved and comes back as it was", async () => {
	const first = await openFixture("every-kind");
	await first.sees("Scene loaded and editor is ready.");
	const stored = readScene(first);
	const picture = await readPicture(first);
	const saved = readScene(first);
	expect(compare(stored, saved)).toEqual([]);

	const editor = await first.reopen();
	await editor.sees("Scene loaded and editor is ready.");
	// Counted are colour values, not whole pixels: of 6912 at most 138 may be more than 24 apart.
	expect(comparePictures(picture, await readPicture(editor))).toBeLessThan(0.02);
	expect(compare(saved, readScene(editor))).toEqual([]);
});

test("an edit changes the files of its object alone", async () => {
	const editor = await openFixture("every-kind");
	await editor.sees("Scene loaded and editor is ready.");
	// The save must leave this file as it is. It belongs to the state taken next, so its loss or a
	// change would show up in the comparison.
	writeFileSync(join(editor.projectFolder, "assets/main.scene/attributes.json"), "{}");
	const stored = readScene(editor);

	await editor.select("Group");
	await editor.keys("F2");
	await editor.page.keyboard.type("Things");
	// What stands in a field counts, though the user hasn't left it.
	await editor.save();
	const renamed = readScene(editor);
	expect(compare(stored, renamed)).toEqual(["nodes/group.json"]);

	await editor.select("Sphere");
	await editor.keys("Delete");
	await editor.save();
	const geometries = ["sphere-far", "sphere", "sphere-near"].map((name) => `geometries/${name}-geometry.korvalebinarymeshdata`);
	const removed = [...geometries, "lods/sphere-lod0.json", "lods/sphere-lod1.json", "meshes/sphere.json", "particleSystems/sparks.json"];
	const after = readScene(editor);
	// The sparks that flew from the sphere go with it, and the sun no longer lists it among those that cast its shadows.
	expect(compare(renamed, after)).toEqual([...removed, "shadowGenerators/sun-shadows.json"]);
	expect(Object.keys(after)).toEqual(Object.keys(renamed).filter((name) => !removed.includes(name)));
});

/** Whether the moment came before the save that stages its files there was over. */
async function seesInSave(gathered: string, hasCome: () => boolean): Promise<boolean> {
	const end = Date.now() + 30_000;
	// The time limit covers a save that was over between two looks. The folder is absent then,
	// readdirSync below throws, and the answer is false.
	while (!existsSync(gathered) && Date.now() < end) {
		await setTimeout(1);
	}
	try {
		// This loop doesn't yield, since the moment can be short; the application runs on in its
		// own process. Reading the folder is what ends it: once the folder is gone the read
		// throws, even where hasCome merely returns false.
		while (!hasCome()) {
			readdirSync(gathered);
		}
		return true;
	} catch {
		return false;
	}
}

test("an application that is killed while it saves leaves the former scene or the new one, never a mixture", async () => {
	let editor = await openFixture("every-kind");
	const { application } = editor;
	const heights = async () => {
		const viewport = await Viewport.of(editor);
		await editor.sees("Scene loaded and editor is ready.");
		// Distinct heights only: copies from two different saves would give two values, so a
		// single one shows that nothing was mixed.
		return viewport.editor.evaluate(({ layout: { preview } }) => [
			...new Set(preview.scene!.meshes.filter(({ name }) => name === "Copy").map(({ position }) => position.y)),
		]);
	};
	const lift = async (height: number) =>
		(await Viewport.of(editor)).editor.evaluate(({ layout: { preview } }, height) => {
			const copies = preview.scene!.meshes.filter(({ name }) => name === "Copy");
			for (const copy of copies) {
				copy.position.y = height;
			}
		}, height);

	// Called for its wait alone: the scene must be loaded before the twin can be cloned.
	await heights();
	await (await Viewport.of(editor)).editor.evaluate(({ layout: { preview } }) => {
		const twin = preview.scene!.getMeshById("twin") as Mesh;
		for (let index = 0; index < 400; index++) {
			twin.clone("Copy");
		}
	});
	await editor.save();

	// New contents are staged beside the files; from the moment on when a journal names them all, they hold.
	const gathered = join(editor.projectFolder, "assets/main.scene/.save");
	const moments: [hasCome: () => boolean, isNew: boolean][] = [
		[() => readdirSync(gathered).length > 100, false],
		[() => existsSync(join(gathered, "journal.json")), true],
	];
	let saved = 0;
	for (const [hasCome, isNew] of moments) {
		// A save can be over before anybody has looked.
		do {
			// Each attempt has a height of its own, so the height found after the restart names
			// the save it came from.
			saved++;
			await lift(saved);
			await editor.keys("Control+S");
		} while (!(await seesInSave(gathered, hasCome)));
		application.process.kill("SIGKILL");
		editor = await editor.reopen();
		// An example for the first moment: attempt 1 is over unseen and stays on disk, attempt 2
		// is killed, so saved goes from 2 back to 1 and the copies must stand at 1. At the second
		// moment the height of the killed save itself is expected.
		saved -= isNew ? 0 : 1;
		expect(await heights()).toEqual([saved]);
	}
});

test("the next save lets all files follow an asset that was moved", async () => {
	const application = new TestApplication();
	const projectFile = application.copyFixture("every-kind");
	const assets = join(dirname(projectFile), "assets");
	renameSync(join(assets, "wood.png"), join(assets, "oak.png"));
	// The rename happened while no application was running, so this record ties the old path to
	// the new one. After the save it is gone, as the last list shows.
	writeFileSync(join(assets, ".assets-cache.json"), JSON.stringify({ "assets/wood.png": { newRelativePath: "assets/oak.png" } }));
	// The second string merely begins with the old path and must stay, so replacing text wherever
	// it occurs wouldn't do.
	writeFileSync(join(assets, "table.material"), '{ "name": "assets/wood.png", "other": "assets/wood.png.bak" }');
	await application.start({ args: [projectFile] });
	const editor = await application.editor(projectFile);
	await editor.sees("Scene loaded and editor is ready.");
	await editor.save();
	expect(readFileSync(join(assets, "table.material"), "utf8")).toBe('{ "name": "assets/oak.png", "other": "assets/wood.png.bak" }');
	expect(JSON.stringify(readScene(editor))).not.toContain("assets/wood.png");
	expect(readdirSync(assets).sort()).toEqual(["main.scene", "oak.png", "table.material"]);
});

const ends: [who: string, end: (window: TestWindow, editor: Viewport["editor"]) => Promise<unknown>][] = [
	[
		"its user closes the window",
		async ({ application }, editor) => {
			const asked = application.dialogs.answerNext(true);
			await editor.evaluate((editor) => editor.close());
			await asked;
			await expect.poll(() => application.pages("editor").length, { timeout: 20_000 }).toBe(0);
		},
	],
	[
		"the system ends",
		async ({ application }) => {
			// Unlike SIGKILL, this signal can be handled, which gives the application the chance
			// to finish its save.
			application.process.kill("SIGTERM");
			await application.ended();
		},
	],
];

test("a save whose scene is closed before its preview image is drawn keeps nobody waiting", async () => {
	const window = await openFixture("every-kind");
	await window.sees("Scene loaded and editor is ready.");
	const { editor } = await Viewport.of(window);
	// Not awaited yet: the promise settles only after a render for a view with a camera of its
	// own, which the save below brings about. The scene is then reset right behind that render.
	const isClosed = editor.evaluate(
		({ layout: { preview } }) =>
			new Promise<void>((resolve) => {
				preview.scene!.onAfterRenderObservable.add(() => {
					if (preview.engine!.activeView?.camera) {
						resolve(preview.reset());
					}
				});
			}),
	);
	await window.keys("Control+S");
	await isClosed;
	await window.application.stop();
	expect(window.application.process.exitCode).toBe(0);
});

test.each(ends)("a running save comes to its end when %s", async (_, end) => {
	const window = await openFixture("every-kind");
	const { projectFolder } = window;
	await window.sees("Scene loaded and editor is ready.");
	const gathered = join(projectFolder, "assets/main.scene/.save");
	const { editor } = await Viewport.of(window);
	await editor.evaluate(({ layout: { preview } }) => {
		const twin = preview.scene!.getMeshById("twin") as Mesh;
		for (let index = 0; index < 400; index++) {
			twin.clone("Copy");
		}
	});
	await window.keys("Control+S");
	while (!existsSync(gathered)) {
		await setTimeout(1);
	}
	await end(window, editor);
	// The copies had not been saved before, so their files can only stem from the save that was
	// running.
	expect(readdirSync(join(projectFolder, "assets/main.scene/meshes")).length).toBeGreaterThan(400);
});

test("a trusted project gets its packages beside the scene, the engine's from the application", async () => {
	const registry = await startRegistry();
	try {
		const editor = await openFixture("every-kind", { trust: true, env: { npm_config_registry: registry.address } });
		await editor.sees("Scene loaded and editor is ready.");
		const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
		await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);
		expect(registry.requests.length).toBeGreaterThan(0);
		expect(registry.requests.filter((path) => path.includes("korvale"))).toEqual([]);
		// The registry was not asked for the engine, so this package came from elsewhere, in the
		// version that the project file names.
		expect(editor.readJson("node_modules/korvale-editor-tools/package.json").version).toBe(editor.readJson("project.kvleditor").version);
	} finally {
		registry.close();
	}
});

test("until it is trusted, a project only shows its scenes; the answer is kept on this computer", async () => {
	const first = await openFixture("every-kind", { trust: false });
	await first.sees("Scene loaded and editor is ready.");
	// Nothing announces that an installation does not begin, so a fixed second has to do.
	await setTimeout(1000);
	expect(existsSync(join(first.projectFolder, "korvale-packages"))).toBe(false);

	// After a no the question returns.
	const second = await first.reopen();
	await second.sees("Scene loaded and editor is ready.");
});
