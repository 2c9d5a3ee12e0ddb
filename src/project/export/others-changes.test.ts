import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createScene, openScene, project, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { digestFile } from "../../tools/digest.ts";
import { isBehindFolder } from "../external-changes.ts";
import { getSceneFiles } from "../scene-files.ts";
import { withSceneLock } from "../scene-lock.ts";
import { exportProject } from "./export.ts";
import { tellOthersChanges } from "./others-changes.ts";
import { findOutdatedGames } from "./outdated-games.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

test("a game lacks what others have made of its scene, though it was stopped while it was written, and not what the editor writes", async () => {
	await createScene();
	const { editor, scene, lines } = await openScene();
	Object.assign(editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	const isOutdated = async () => (await findOutdatedGames(project())).has("main");
	const exportGame = () => exportProject(editor, { sceneOnly: true, noDialog: true, noProgress: true });
	const name = "meshes/box.json";
	const path = join(scenePath(), name);
	const change = async () => writeFile(path, `${await readFile(path, "utf8")}\n`);

	let telling = Promise.resolve();
	await withSceneLock(scenePath(), async () => {
		await change();
		telling = tellOthersChanges(editor, Promise.resolve());
		expect(await isBehindFolder(scenePath(), getSceneFiles(scene))).toBe(true);
		getSceneFiles(scene).digests.set(name, digestFile(name, await readFile(path)));
	});
	await telling;
	expect(await exportGame()).toBe(true);
	expect([trouble(lines), await isOutdated()]).toEqual([[], false]);

	await change();
	let endExport = () => {};
	const exported = new Promise<void>((resolve) => {
		endExport = resolve;
	});
	telling = tellOthersChanges(editor, exported);
	await vi.waitFor(() => expect(trouble(lines)).toEqual([expect.stringContaining("Others have changed this scene")]));
	expect(await exportGame()).toBe(true);
	endExport();
	await telling;
	expect(await isOutdated()).toBe(true);
});
