/*
 * Checks the order in which openProjectFile leaves a project: save, then export, then the request
 * to replace the project. The test starts a save and the opening of another project without
 * waiting in between, and lets the end of the save start an export. The mocked request to the main
 * process records whether the exported file existed at that moment.
 */
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { messages } from "../../tests/support/file-shell.ts";
import { createScene, openScene, project, readFolder, scenePath, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { exportSavedScene } from "../project/export/export.ts";
import { saveProject } from "../project/save/save.ts";
import { onProjectSavedObservable } from "../tools/observables.ts";
import { openProjectFile } from "./open-project.ts";

vi.mock("../tools/dom.ts", () => ({ commitTypedText() {} }));
// Saying yes to each question keeps isReadyToLeave from ending the test early.
vi.mock("../ui/dialog.tsx", () => ({ showConfirm: async () => true }));
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

// Notices ask for it.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();

test("another project waits for the save of the open one, and for the export of its game", async () => {
	const { saved } = await createScene();
	const { editor, scene } = await openScene();
	scene.getNodeById("box")!.name = "Edited box";
	const other = join(project(), "other.kvleditor");
	await writeFile(other, "{}");
	Object.assign(editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });

	// From then on the window may write nothing into the project that it leaves.
	const game = join(project(), "public/scene/main.korvale");
	// Read at the moment of the request, since a check after the test's awaits could also pass for
	// an export that finished too late.
	let wasExported = false;
	const replaced = new Promise<unknown>((resolve) => {
		vi.spyOn(messages, "request").mockImplementation((async (name: string, path: string) => {
			if (name === "main:replace-project") {
				wasExported = existsSync(game);
				resolve(path);
			}
			// Other requests get false, so "main:is-project-open" doesn't make showProject throw.
			return false;
		}) as typeof messages.request);
	});
	onProjectSavedObservable.addOnce(() => exportSavedScene(editor));

	const save = saveProject(editor);
	// Not awaited: after the request, showProject waits on a promise that never settles.
	void openProjectFile(editor, other);
	expect(await save).toBe(true);
	expect(await replaced).toBe(other);
	expect(wasExported).toBe(true);
	expect(await readFile(game, "utf8")).toContain("Edited box");
	expect(Object.keys(await readFolder())).toEqual(Object.keys(saved));
	expect(await readFile(join(scenePath(), "meshes/box.json"), "utf8")).toContain("Edited box");
});
