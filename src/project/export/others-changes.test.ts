/*
 * Runs real exports against a scene folder on disk and checks two results after each: the warning
 * in the console and whether the game counts as outdated. One mesh file is changed behind the open
 * scene, first under the scene lock with its digest brought up to date, then without.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { createScene, openScene, project, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { digestFile } from "../../tools/digest.ts";
import { getSceneFiles } from "../scene-files.ts";
import { withSceneLock } from "../scene-lock.ts";
import { exportProject } from "./export.ts";
import { findOutdatedGames } from "./outdated-games.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

test("the user hears that a game lacks what others have made of its scene, and not of what the editor is writing there", async () => {
	await createScene();
	const { editor, scene, lines } = await openScene();
	Object.assign(editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	const look = async () => [
		trouble(lines).some((line) => line.includes("Others have changed this scene")),
		(await findOutdatedGames(project())).has("main"),
	];
	const exportGame = () => exportProject(editor, { noDialog: true, noProgress: true });
	const name = "meshes/box.json";
	const path = join(scenePath(), name);
	// The added newline alters the file's bytes but not its JSON value.
	const change = async () => writeFile(path, `${await readFile(path, "utf8")}\n`);

	let exported = Promise.resolve(false);
	await withSceneLock(scenePath(), async () => {
		await change();
		// Set up before the export starts, so that the write of the game can't be missed.
		const isWritten = new Promise<void>((resolve) => {
			shell.beforeChange = (_, path) => void (path.endsWith("main.korvale") && resolve());
		});
		// Not awaited here: its second look needs the lock that this callback holds, so both would
		// wait forever.
		exported = exportGame();
		await isWritten;
		// With the new digest known before the lock is released, the second look finds nothing by
		// others.
		getSceneFiles(scene).digests.set(name, digestFile(name, await readFile(path)));
	});
	expect(await exported).toBe(true);
	expect(await look()).toEqual([false, false]);

	// This time no digest follows, so both looks see a difference.
	await change();
	expect(await exportGame()).toBe(true);
	expect(await look()).toEqual([true, true]);

	// Another application has had it in use for a minute.
	vi.spyOn(navigator.locks, "request").mockRejectedValueOnce(new Error("in use"));
	// A refused lock counts as a change by others, so the result stays the same.
	expect(await exportGame()).toBe(true);
	expect(await look()).toEqual([true, true]);
});
