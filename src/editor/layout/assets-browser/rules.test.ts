/*
 * Checks the rules of the assets browser without rendering it: selecting by click and key,
 * dragging and dropping, new names, the folder tree, and what follows when files arrive. Most of
 * it feeds plain values to functions and compares the results, with letters standing for listed
 * entries. Where a function wants the browser, a small object with just the needed members takes
 * its place.
 */
import type { DragEvent } from "react";
import { describe, expect, test, vi } from "vitest";
import { clearUndoRedo, registerSimpleUndoRedo, undo } from "../../../tools/undoredo.ts";
import { Yielder } from "../../../tools/yielder.ts";
import { selectByClick } from "../../../ui/select-by-click.ts";
import { assetsDragType } from "../../dragged.ts";
import type { EditorAssetsBrowser } from "./assets-browser.tsx";
import { getDraggedAssets } from "./drag.ts";
import { type AssetsTreeNode, createFolderTree, leaveOut, searchFolders } from "./folder-tree.ts";
import { selectByKey } from "./selection.ts";
import { dropOnFolder, showWhatComes } from "./work/bring-in.tsx";
import { refuseStepOfFileWork } from "./work/file-work.ts";
import { getNewName, moveInto } from "./work/move.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
// The rest of the module stays real, so `getNewName` is tested as it is, while `moveInto` only
// records its calls and moves nothing.
vi.mock("./work/move.ts", async (getOriginal) => ({ ...(await getOriginal<object>()), moveInto: vi.fn() }));

const plain = { ctrlKey: false, metaKey: false, shiftKey: false };
const control = { ...plain, ctrlKey: true };
const shift = { ...plain, shiftKey: true };

// The order of the result counts: Ctrl puts the new one at the end, "bda", while a span follows
// the list, "abcd".
test.each([
	["a click selects one alone", "bd", "a", plain, "a"],
	["Ctrl adds", "bd", "a", control, "bda"],
	["Ctrl takes away", "bd", "b", control, "d"],
	["Shift spans from the first to the last", "bd", "a", shift, "abcd"],
	["Shift spans what was selected on both sides", "be", "c", shift, "bcde"],
	["Shift spans nothing from nowhere", "", "c", shift, ""],
])("%s", (_, selected, clicked, keys, result) => {
	expect(selectByClick([...selected], clicked, keys, () => [..."abcde"]).join("")).toBe(result);
});

test("files can be dropped on any folder, but those that games look for in assets stay there", async () => {
	// Drops the given paths on a folder, as if they had been dragged out of this browser.
	const drop = (folder: string, ...selectedKeys: string[]) => {
		const browser = { state: { selectedKeys }, isAssetsFolder: (path: string) => path.startsWith("/project/assets") };
		const dataTransfer = { types: [assetsDragType], getData: () => JSON.stringify(selectedKeys) };
		dropOnFolder(browser as unknown as EditorAssetsBrowser, { dataTransfer } as unknown as DragEvent, folder);
		// The selection changes right after the drop. The moves expected below name the dragged
		// files, so later work must not read the selection anew.
		browser.state = { selectedKeys: ["/project/assets/selected-meanwhile.ts"] };
	};
	drop("/project/src", "/project/assets/door.ts");
	drop("/project/src", "/project/assets/door.ts", "/project/assets/door.png");
	drop("/project/assets/old", "/project/assets/door.png");
	drop("/project/assets", "/project/src/door.png");
	// Four drops, but three moves: the script and the picture dropped together on `src` are
	// refused as a whole, though the script alone may go there. Drops aren't awaited, hence the
	// polling, and sorting makes their order irrelevant.
	await expect
		.poll(() =>
			vi
				.mocked(moveInto)
				.mock.calls.map(([_, folder, moved]) => `${moved.join()} → ${folder}`)
				.toSorted(),
		)
		.toEqual([
			"/project/assets/door.png → /project/assets/old",
			"/project/assets/door.ts → /project/src",
			"/project/src/door.png → /project/assets",
		]);
});

// In three columns: abc, def, gh.
test.each([
	["", "ArrowDown", "a"],
	["b", "ArrowRight", "c"],
	["c", "ArrowRight", "d"],
	["a", "ArrowLeft", null],
	["b", "ArrowUp", null],
	["b", "ArrowDown", "e"],
	["f", "ArrowDown", "h"],
	["g", "ArrowDown", null],
	["g", "ArrowUp", "d"],
	["ec", "Home", "a"],
	["e", "End", "h"],
	["e", "x", null],
	["b", "Shift ArrowDown", "bcde"],
	["bcde", "Shift ArrowLeft", "bcd"],
	["b", "Shift ArrowLeft", "ba"],
	["ba", "Shift ArrowDown", "bcd"],
])("with %j selected, %s selects %j", (selected, keys, result) => {
	// "ba" with Shift and ArrowDown: the last one, a, is where the step starts and leads to d; the
	// first one, b, is the fixed end, so the result is "bcd". From f, the place below would be
	// past the end, so the last entry, h, is taken.
	const event = { key: keys.replace("Shift ", ""), shiftKey: keys.startsWith("Shift") };
	expect(selectByKey([...selected], event, [..."abcdefgh"], 3)?.join("") ?? null).toBe(result);
});

test("a drag carries those of the selected that end alike, and what was pressed comes first; scripts stay in their order", () => {
	const selected = ["/z.PNG", "/b.glb", "/a.png", "/folder"];
	// Endings are compared without regard to case, so `.PNG` goes along with `.png`.
	expect(getDraggedAssets("/a.png", selected)).toEqual(["/a.png", "/z.PNG"]);
	// Here the pressed script comes second, as in the selection.
	expect(getDraggedAssets("/a.ts", ["/b.ts", "/a.png", "/a.ts"])).toEqual(["/b.ts", "/a.ts"]);
	expect(getDraggedAssets("/folder", selected)).toEqual(["/folder"]);
	// What is pressed outside the selection is dragged alone.
	expect(getDraggedAssets("/c.png", selected)).toEqual(["/c.png"]);
});

test.each([
	["a.material", "b", "b.material"],
	["a.material", "b.json", "b.json.material"],
	["a.material", "b.MATERIAL", "b.MATERIAL.material"],
	["main.scene", "level", "level.scene"],
	["folder", "other", "other"],
	["a.png", "a.png", null],
	["a.png", "  ", null],
])("%s, renamed to %j, becomes %s", (name, typed, result) => {
	// An ending counts as typed only in the same case: "b.MATERIAL" still gets ".material". An
	// unchanged or blank name gives null.
	expect(getNewName(name, typed)).toBe(result);
	// With the last argument true, the ".2" of the old name is not taken for an ending that the
	// new one has to keep.
	expect(getNewName("trees v1.2", "trees v1.3", true)).toBe("trees v1.3");
});

describe("the tree of folders", () => {
	const folders = [
		"agentdata",
		"agentdata/wood",
		"assets",
		"assets/textures",
		"assets/textures/wood",
		"node_modules",
		"node_modules/texture-tools",
		"node_modules/texture-tools/lib",
		"src",
	];
	// Writes a tree as one line: a star marks an open folder, and brackets hold its children, as
	// in "assets*(textures(wood))".
	const write = ({ name, isExpanded, childNodes }: AssetsTreeNode): string =>
		`${name}${isExpanded ? "*" : ""}${childNodes.length > 0 ? `(${childNodes.map(write).join(" ")})` : ""}`;

	test("holds all that is there", () => {
		// Leaving out "agentdata" takes the folder below it along. The root is open although the
		// set names "assets" alone.
		const tree = createFolderTree(leaveOut(folders, "agentdata"), new Set(["assets"]));
		expect(write(tree)).toBe("Project*(assets*(textures(wood)) node_modules(texture-tools(lib)) src)");
	});

	test.each([
		["TEX", "assets*(textures(wood)) node_modules(texture-tools(lib))"],
		["wood", "agentdata*(wood) assets*(textures*(wood))"],
		["nothing", ""],
	])("searched for %j", async (search, result) => {
		// Capitals don't matter to the search. For "wood", the folders above each hit are opened;
		// for "TEX", the hits keep their children but stay closed, and `node_modules` stays closed
		// even around a hit.
		const found = await searchFolders(folders, search, new Yielder());
		expect(createFolderTree(found.folders, found.opened).childNodes.map(write).join(" ")).toBe(result);
	});
});

test.each([
	[[], "refresh"],
	[["/project/assets/oak.png"], "refreshAll"],
])("a search ends when files have come (%j), and not when the question for them was cancelled", async (arrived, expected) => {
	const called: string[] = [];
	const browser = {
		state: { browsedPath: "/project/assets", selectedKeys: [] },
		refresh: async () => void called.push("refresh"),
		refreshAll: async () => void called.push("refreshAll"),
		setSelectedFiles() {},
	};
	// An empty list is what a cancelled question gives. Comparing the whole record also proves
	// that the other refresh wasn't called.
	await showWhatComes(browser as unknown as EditorAssetsBrowser, async () => arrived);
	expect(called).toEqual([expected]);
});

test("undo and redo among files that have just come leave earlier edits of the scene alone", async () => {
	// The undo steps are shared by the whole module, so those left by earlier tests would change
	// which step is next.
	clearUndoRedo();
	const sphere = { name: "sphere" };
	registerSimpleUndoRedo({ object: sphere, property: "name", oldValue: "sphere", newValue: "ball", executeRedo: true });
	const browser = {
		state: { browsedPath: "/project/assets", selectedKeys: [] },
		lastFileWork: null,
		refresh: async () => {},
		refreshAll: async () => {},
		setSelectedFiles() {},
	} as unknown as EditorAssetsBrowser; // the members that this code uses
	// Nothing arrived, so the next step to undo is still the renaming of the sphere, which is not
	// refused.
	await showWhatComes(browser, async () => []);
	expect(refuseStepOfFileWork(browser, "undo")).toBe(false);
	// Now the arrival is the latest step, and undo is refused among files.
	await showWhatComes(browser, async () => ["/project/assets/oak 1.png"]);
	expect(refuseStepOfFileWork(browser, "undo")).toBe(true);
	// Steps back over the arrival, which makes it the next step to redo; the sphere is still
	// called "ball".
	undo();
	expect(refuseStepOfFileWork(browser, "redo")).toBe(true);
	// A new edit follows, so from here undo and redo both concern the sphere again and neither is
	// refused.
	registerSimpleUndoRedo({ object: sphere, property: "name", oldValue: "ball", newValue: "globe", executeRedo: true });
	expect(refuseStepOfFileWork(browser, "undo")).toBe(false);
	undo();
	expect(refuseStepOfFileWork(browser, "redo")).toBe(false);
});
