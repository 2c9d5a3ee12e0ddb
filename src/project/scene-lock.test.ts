import { readFile, unlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createScene, openScene, readFolder, scenePath, startWithSceneFolder } from "../../tests/support/scene-folder.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithSceneFolder();

test("a save waits for another application that uses the folder, and not for one that has ended", async () => {
	await createScene();
	const { scene, save } = await openScene();
	const mark = join(scenePath(), ".in-use");
	await writeFile(mark, "another-profile 1");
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

	await writeFile(mark, "another-profile 2");
	scene.getNodeById("lamp")!.name = "Third lamp";
	expect(await save()).toBe(true);
	expect((await readFolder())["lights/lamp.json"]).toContain("Third lamp");
	await expect(readFile(mark)).rejects.toThrow("ENOENT");
}, 20_000);
