import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createScene, openScene, project, readFolder, scenePath, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { saveProject } from "../project/save/save.ts";
import { openProjectFile } from "./open-project.ts";

vi.mock("../tools/dom.ts", () => ({ commitTypedText() {} }));
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

// Notices ask for it.
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();

test("another project waits for the save of the open one", async () => {
	const { saved } = await createScene();
	const { editor, scene } = await openScene();
	scene.getNodeById("box")!.name = "Edited box";
	const other = join(project(), "other.kvleditor");
	await writeFile(other, "{}");
	Object.assign(editor.state, { projectPath: join(project(), "project.kvleditor"), lastOpenedScenePath: scenePath() });
	const openProject = vi.fn();
	Object.assign(editor, { openProject });
	Object.assign(editor.layout.preview, { reset: async () => scene.dispose() });

	const save = saveProject(editor);
	await openProjectFile(editor, other);
	expect(await save).toBe(true);
	expect(openProject).toHaveBeenCalledWith(other);
	expect(Object.keys(await readFolder())).toEqual(Object.keys(saved));
	expect(await readFile(join(scenePath(), "meshes/box.json"), "utf8")).toContain("Edited box");
});
