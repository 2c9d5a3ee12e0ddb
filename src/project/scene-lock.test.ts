/*
 * Plays another application by writing its lock file by hand, and checks how loads and saves
 * react. Whether the mark counts depends on its modification time: one that keeps changing blocks
 * a save, while one that stays silent for four seconds is taken over.
 */
import { mkdir, readFile, unlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { files, shell } from "../../tests/support/file-shell.ts";
import { createScene, openScene, readFolder, scenePath, startWithSceneFolder } from "../../tests/support/scene-folder.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithSceneFolder();

test("a save waits for another application that uses the folder, and not for one that has ended", async () => {
	await createScene();
	const { scene, save } = await openScene();
	const mark = join(scenePath(), ".in-use");
	await writeFile(mark, "another-profile 1");
	// Touches the mark more often than the silence timeout requires. The error is ignored because
	// a last touch may come after the mark was removed.
	const living = setInterval(() => utimes(mark, new Date(), new Date()).catch(() => {}), 100);
	scene.getNodeById("lamp")!.name = "Other lamp";
	let isDone = false;
	const saving = save().finally(() => {
		isDone = true;
	});
	await new Promise((resolve) => setTimeout(resolve, 1000));
	expect(isDone).toBe(false);
	expect((await readFolder())["lights/lamp.json"]).not.toContain("Other lamp");
	clearInterval(living);
	await unlink(mark);
	expect(await saving).toBe(true);

	// Nobody renews this mark, so the save goes on after the timeout and removes it.
	await writeFile(mark, "another-profile 2");
	scene.getNodeById("lamp")!.name = "Third lamp";
	expect(await save()).toBe(true);
	expect((await readFolder())["lights/lamp.json"]).toContain("Third lamp");
	await expect(readFile(mark)).rejects.toThrow("ENOENT");
}, 20_000);

test("a scene in a folder that can only be read opens, though a closed window and a killed save have left something there", async () => {
	await createScene();
	await writeFile(join(scenePath(), ".in-use"), "another-profile 1");
	await mkdir(join(scenePath(), ".save"));
	await writeFile(join(scenePath(), ".save/journal.json"), "{}");
	shell.beforeChange = (_, path) => {
		// The lock file itself passes, since claiming it fails anyway while it exists. The probe
		// of canWriteIn has a longer name and is refused, so the load goes on without a lock.
		if (path !== join(scenePath(), ".in-use")) {
			throw Object.assign(new Error(`EACCES: permission denied, open '${path}'`), { code: "EACCES" });
		}
	};
	// The mark is there already, and can't be moved away.
	const rename = vi.spyOn(files, "rename").mockRejectedValue(Object.assign(new Error("EACCES"), { code: "EACCES" }));
	const { scene, lines } = await openScene();
	rename.mockRestore();
	expect(scene.getMeshById("box")).not.toBeNull();
	expect(lines).toContainEqual(expect.stringMatching(/A save of this scene was interrupted. You can't write its folder/));
}, 20_000);
