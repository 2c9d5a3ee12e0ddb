/*
 * Tests copying outside files into a project with real files in a temporary folder: "kit" is the
 * source, "assets" the target. The shell is replaced by a test version working on that folder, and
 * toasts are spied on to see what the user is told. One test holds a copy back to look at its
 * progress, the other replaces files that are already there.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { files, shell } from "../../../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { toast } from "../../../../ui/toaster.tsx";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { bringIn } from "./bring-in.tsx";

// Points the tested code at the same module that this test imports, so a spy on `files.copy` is
// seen by both.
vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

let folder: string;
let browser: EditorAssetsBrowser;

beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "bring-in-"));
	for (const name of ["assets", "kit", "trash"]) {
		mkdirSync(join(folder, name));
	}
	shell.trash = join(folder, "trash");
	browser = { projectFolder: folder, props: { editor: createSceneEditor().editor } } as unknown as EditorAssetsBrowser;
	// Vitest runs a function returned from `beforeEach` after each test.
	return () => shell.reset();
});

/**
 * Each file holds its own name as text, which tells its content from a later version.
 */
function write(...names: string[]): void {
	for (const name of names) {
		writeFileSync(join(folder, name), name);
	}
}

const bring = (...names: string[]) => {
	const copies = names.map((name) => ({ from: join(folder, "kit", name), to: join(folder, "assets", name) }));
	return bringIn(browser, copies);
};

test("a long copy is named after a second; who drops the same again meanwhile gets no second one", async () => {
	write("kit/house.glb");
	let goOn = () => {};
	const isHeld = new Promise<void>((resolve) => (goOn = resolve));
	// Taken before the spy is set; read from `files` inside the mock, it would call itself without
	// end.
	const { copy } = files;
	const copied = vi.spyOn(files, "copy").mockImplementation((from, to) => isHeld.then(() => copy(from, to)));
	const [loading, dismiss] = [vi.spyOn(toast, "loading"), vi.spyOn(toast, "dismiss")];
	// Only the timeouts are faked; other timers stay real.
	vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
	onTestFinished(() => void vi.useRealTimers());
	// The second drop starts while the first is held. Both report the file as arrived, yet `copy`
	// runs once.
	const drops = [bring("house.glb"), bring("house.glb")];
	// At 900 ms there is no toast yet; 200 ms more make 1100, just past the second.
	await vi.advanceTimersByTimeAsync(900);
	expect(loading).not.toHaveBeenCalled();
	await vi.advanceTimersByTimeAsync(200);
	expect(loading.mock.calls).toEqual([['Copying "house.glb"...', { id: expect.any(String) }]]);
	expect(dismiss).not.toHaveBeenCalled();
	goOn();
	const arrived = [join(folder, "assets/house.glb")];
	expect(await Promise.all(drops)).toEqual([arrived, arrived]);
	expect(dismiss).toHaveBeenCalledWith(loading.mock.calls[0]![1]!.id);
	expect(copied).toHaveBeenCalledOnce();
	copied.mockRestore();
	// Later, it is another version of the file.
	writeFileSync(join(folder, "kit/house.glb"), "newer");
	// The first copy has ended, so the same pair of paths is copied again instead of joining it.
	await bring("house.glb");
	expect(readFileSync(arrived[0]!, "utf8")).toBe("newer");
});

test("who replaces a model hears that scenes keep the former one, once for each drop", async () => {
	const info = vi.spyOn(toast, "info").mockReturnValue("");
	// Takes the recorded messages out, so each call returns just those since the one before.
	const told = () => info.mock.calls.splice(0).map(([text]) => text);
	write("kit/house.glb", "kit/tree.glb", "kit/wood.png", "assets/house.glb", "assets/wood.png");
	// Only the house is named: the tree is new in "assets", and the picture, though replaced, is
	// no model.
	await bring("house.glb", "tree.glb", "wood.png");
	expect(told()).toEqual(["Scenes keep the former version of house.glb until it is placed anew."]);
	// The tree is there from the first drop, so now two models are replaced, and one message
	// counts them.
	await bring("house.glb", "tree.glb");
	expect(told()).toEqual(["Scenes keep the former version of 2 models until it is placed anew."]);
});
