/*
 * Checks the list of moved assets: how old paths lead to present ones, how long moves are
 * remembered, and how references in files catch up. The tests move real files in a project folder.
 * Hooks of the replaced shell let a write fail, or let a folder move at the worst moment, as
 * another window might.
 */
import { existsSync, renameSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { files } from "desktop-shell/page";
import { expect, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { project, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import {
	findAllMovedPaths,
	findMovedPaths,
	forgetMoves,
	listRecordedMoves,
	recallMoves,
	recordMoves,
	withMovesLock,
} from "./asset-moves.ts";
import { finishMoves } from "./rewrite-references.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

startWithSceneFolder();

const inAssets = (name: string) => join(project(), "assets", name);

/**
 * Renames the file inside the callback, so the move is already listed by then. The empty result
 * means that nothing failed to move.
 */
const move = (from: string, to: string) =>
	recordMoves(project(), new Map([[`assets/${from}`, `assets/${to}`]]), async () => {
		await rename(inAssets(from), inAssets(to));
		return [];
	});

/**
 * Returns the name itself if no move applies, so an unchanged name means that the old path counts
 * as correct.
 */
const find = async (name: string) =>
	(await findMovedPaths(project())).find(([oldPath]) => oldPath === `assets/${name}`)?.[1].slice("assets/".length) ?? name;

test("the old path of an asset leads to where it was moved last, also if it was moved back", async () => {
	await writeFile(inAssets("a.png"), "");
	await move("a.png", "b.png");
	await move("b.png", "c.png");
	expect([await find("a.png"), await find("b.png")]).toEqual(["c.png", "c.png"]);
	// Cut off before the file has moved.
	await recordMoves(project(), new Map([["assets/c.png", "assets/a.png"]]), async () => []);
	// The list now forms a circle, a to b to c to a, but the file is still at c. From b the path
	// leads to c and then a, and the last one that exists is c.
	expect([await find("a.png"), await find("b.png"), await find("c.png")]).toEqual(["c.png", "c.png", "c.png"]);
	await move("c.png", "a.png");
	// Now only a exists, so b and c lead there, and a's own entry is left out.
	expect([await find("a.png"), await find("b.png"), await find("c.png")]).toEqual(["a.png", "a.png", "a.png"]);
	expect(await find("constructor")).toBe("constructor");
});

test("of the moves that are finished, the newest are remembered", async () => {
	// Three batches of 2000 make 6000 finished moves, of which 5000 are kept. The first 1000 of
	// batch 0 are dropped, among them "assets/0/1". None of these files exist, so every old path
	// counts as gone.
	for (const batch of [0, 1, 2]) {
		const names = Array.from({ length: 2000 }, (_, index) => [`assets/${batch}/${index}`, `assets/new/${batch}/${index}`] as const);
		await recordMoves(project(), new Map(names), async () => []);
		await forgetMoves(project(), new Map(names));
	}
	const moved = new Map(await findAllMovedPaths(project()));
	expect([moved.size, moved.get("assets/0/1"), moved.get("assets/2/1")]).toEqual([5000, undefined, "assets/new/2/1"]);
});

test("an old name means the file that has it by now", async () => {
	await writeFile(inAssets("a.png"), "");
	await move("a.png", "b.png");
	await writeFile(inAssets("a.png"), "painted anew");
	expect(await find("a.png")).toBe("a.png");
});

test("in a folder that can't be read, nothing counts as gone", async () => {
	await writeFile(inAssets("a.png"), "");
	await move("a.png", "b.png");
	expect(await find("a.png")).toBe("b.png");
	// Only the assets folder fails; the project folder above it still lists it. Its entries are
	// therefore unknown rather than empty, and a.png counts as present although it was moved.
	const reading = vi.spyOn(files, "list").mockImplementation(async (folder) => {
		if (folder === inAssets("")) {
			throw new Error("EACCES");
		}
		return [{ name: "assets", isFolder: true }];
	});
	expect(await find("a.png")).toBe("a.png");
	reading.mockRestore();
});

test("moves outlive the window, reach every kind of file, and stay for those that could not follow", async () => {
	await writeFile(inAssets("old.png"), "");
	const reference = '{"name":"assets/old.png"}';
	// The stubborn file comes last, so that `slice(0, -1)` below leaves it out.
	const names = ["a.material", "a.npss", "a.gui", "a.ragdoll", "main.scene/meshes/1.json", "stubborn.material"];
	await mkdir(inAssets("main.scene/meshes"));
	for (const name of names) {
		await writeFile(inAssets(name), reference);
	}
	await move("old.png", "new.png");
	const { editor, lines } = createSceneEditor();
	shell.beforeChange = (operation, path) => {
		if (operation === "worker.changeText" && path.includes("stubborn")) {
			throw new Error("EACCES");
		}
	};
	// One file that can't be written doesn't stop the others, but the whole list stays for the
	// next attempt.
	expect(await finishMoves(editor, project())).toBe(false);
	for (const name of names.slice(0, -1)) {
		expect(await readFile(inAssets(name), "utf8"), name).toBe('{"name":"assets/new.png"}');
	}
	expect(lines.join()).toContain("stubborn.material");
	expect([...(await listRecordedMoves(project())).keys()]).toEqual(["assets/old.png"]);

	shell.beforeChange = () => {};
	expect(await finishMoves(editor, project())).toBe(true);
	expect(await readFile(inAssets("stubborn.material"), "utf8")).toBe('{"name":"assets/new.png"}');
	// An empty list is removed from the disk rather than written as an empty record.
	expect(existsSync(inAssets(".assets-cache.json"))).toBe(false);
});

test("a file that another window moves while paths are updated learns them later", async () => {
	await mkdir(inAssets("pack"));
	await writeFile(inAssets("old.png"), "");
	await writeFile(inAssets("pack/a.material"), '{"name":"assets/old.png"}');
	await move("old.png", "new.png");
	const { editor } = createSceneEditor();
	let moving: Promise<void> | undefined;
	// Runs just before a file is written and moves its folder away, only the first time. The
	// rename is synchronous, so it is complete before the write goes on. The promise of the
	// recorded move is awaited later.
	shell.beforeChange = (operation) => {
		if (operation === "worker.changeText" && !moving) {
			renameSync(inAssets("pack"), inAssets("parts"));
			moving = recordMoves(project(), new Map([["assets/pack/a.material", "assets/parts/a.material"]]), async () => []);
		}
	};
	await finishMoves(editor, project());
	await moving;
	// The first run could not reach the file at its old path. The second finds it in its new
	// folder, and then the list can go.
	await finishMoves(editor, project());
	expect(await readFile(inAssets("parts/a.material"), "utf8")).toBe('{"name":"assets/new.png"}');
	expect(existsSync(inAssets(".assets-cache.json"))).toBe(false);
});

test("a load whose files name no moved asset doesn't wait for running moves", async () => {
	// With an empty set, `recallMoves` returns before it asks for the lock. If it did ask, it
	// would wait for the lock that its own caller holds, and the test would never finish.
	await withMovesLock(project(), () => recallMoves(project(), new Set()));
});
