/*
 * Checks that Recast starts once however often it is asked for, with a mock in place of the
 * library. The first test holds the start open while two callers wait, and the second lets it
 * fail.
 */
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../tests/support/scene-editor.ts";

const init = vi.fn(async () => {});
vi.mock("@recast-navigation/core", () => ({ init }));
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("all callers wait for the one start", async () => {
	const { initializeRecast } = await import("./recast.ts");
	let finish = () => {};
	init.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
	const { editor } = createSceneEditor();
	const ended: string[] = [];
	const calls = [initializeRecast(editor), initializeRecast(editor)];
	calls.forEach((call, index) => void call.then(() => ended.push(`call ${index}`)));
	await vi.waitFor(() => expect(init).toHaveBeenCalled());
	expect(ended).toEqual([]);
	finish();
	expect(await Promise.all(calls)).toEqual([true, undefined]);
	expect(init).toHaveBeenCalledOnce();
});

test("a failed start is told once and not tried again", async () => {
	// The start is kept in a variable of the module. Without a fresh module, this test would get
	// the finished start of the test before, and init would never be called.
	vi.resetModules();
	const { initializeRecast } = await import("./recast.ts");
	init.mockClear();
	init.mockRejectedValueOnce(new Error("no memory"));
	const { editor, lines } = createSceneEditor();
	expect(await initializeRecast(editor)).toBe(false);
	expect(await initializeRecast(editor)).toBeUndefined();
	expect(init).toHaveBeenCalledOnce();
	expect(lines).toEqual(["error: Failed to initialize Recast navigation: no memory"]);
});
