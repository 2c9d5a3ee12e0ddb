/*
 * Tests what the scene kind does with folders on the disk and with news from other windows. The
 * dialogs, the save, the export and the reload of links are replaced, while the folders are really
 * created and copied. The expected counts therefore depend on the answers that each case gives to
 * these replacements.
 */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { application } from "desktop-shell/page";
import { expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { project, startWithOpenProject } from "../../tests/support/scene-folder.ts";
import type { Editor } from "../editor/main.tsx";
import { exportSavedScene } from "../project/export/export.ts";
import { reloadSceneLinks } from "../project/reload/scene-links.ts";
import { saveProject } from "../project/save/save.ts";
import { hasUnsavedEdits } from "../tools/undoredo.ts";
import { showSaveQuestion } from "../ui/dialog.tsx";
import type { AssetProps } from "./kind.ts";
import { scene } from "./scene.tsx";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
// "Level" leads to the path "assets/Level.scene" below, and the false of showConfirm keeps the new
// scene from being opened.
vi.mock("../ui/dialog.tsx", () => ({ showPrompt: async () => "Level", showConfirm: async () => false, showSaveQuestion: vi.fn() }));
vi.mock("../project/save/save.ts", () => ({ saveProject: vi.fn() }));
vi.mock("../project/export/export.ts", () => ({ exportSavedScene: vi.fn() }));
vi.mock("../project/reload/scene-links.ts", () => ({ reloadSceneLinks: vi.fn() }));
// True until a test sets something else. The cases of duplicating need that, as the question is
// never asked without unsaved edits.
vi.mock("../tools/undoredo.ts", async (load) => ({ ...(await load<object>()), hasUnsavedEdits: vi.fn(() => true) }));

// The counts below need a project that holds main.scene alone when a case starts, whatever the
// case before has copied.
startWithOpenProject();

test("a new scene comes into its folder whole: the assets browser would go on showing it without its picture", async () => {
	const { editor } = createSceneEditor({ projectPath: join(project(), "project.kvleditor") });
	Object.assign(editor.layout, { assets: { refreshItems: async () => {}, setSelectedFile() {} } });
	// The picture of a new scene is read from "assets" in this folder, so the tests have to be
	// started where that is.
	application.folder = process.cwd();
	const path = join(project(), "assets/Level.scene");
	// The last change is the rename, and before it the name is still free. A folder created under
	// its final name would fail here at the next change.
	shell.beforeChange = (operation) => expect(existsSync(path), operation).toBe(false);
	const [creation] = scene.create![0]!.filter((entry) => "make" in entry);
	await creation!.make(editor as Editor, join(project(), "assets")); // the members that it uses
	expect(await readdir(path)).toEqual(["config.json", "preview.png"]);
	expect(await readdir(join(project(), "assets"))).toEqual(["Level.scene", "main.scene"]);
});

// True copies only after a save that worked, false copies what is on the disk, and null gives up.
test.each<[answer: boolean | null, isSaved: boolean, copies: number]>([
	[true, true, 1],
	[true, false, 0],
	[false, false, 1],
	[null, false, 0],
])("the open scene has unsaved edits when it is duplicated: answer %s, saved %s, copies %i", async (answer, isSaved, copies) => {
	const { editor } = createSceneEditor({ projectPath: join(project(), "project.kvleditor") });
	Object.assign(editor.layout, { assets: { refresh: async () => {}, setSelectedFile() {} } });
	const path = join(project(), "assets/main.scene");
	editor.layout.preview.loadedScenePath = path;
	vi.mocked(showSaveQuestion).mockResolvedValue(answer);
	// Without the reset, the second case would count two saves.
	vi.mocked(saveProject).mockReset().mockResolvedValue(isSaved);
	const menu = await scene.getMenu!({ editor, path } as AssetProps); // all that it asks for
	await menu.flat().find((entry) => entry.text === "Duplicate")!.run!({ shiftKey: false });
	expect(vi.mocked(saveProject).mock.calls.length).toBe(answer ? 1 : 0);
	expect((await readdir(join(project(), "assets"))).length).toBe(1 + copies);
});

// Both conditions have to hold for an export: links that were updated, and nothing unsaved.
test.each([
	{ links: 2, areUnsaved: false, exports: 1 },
	{ links: 2, areUnsaved: true, exports: 0 },
	{ links: 0, areUnsaved: false, exports: 0 },
])("another window saves a scene with $links links here, unsaved edits: $areUnsaved", async ({ links, areUnsaved, exports }) => {
	const { editor } = createSceneEditor();
	vi.mocked(reloadSceneLinks).mockResolvedValue(links);
	vi.mocked(hasUnsavedEdits).mockReturnValue(areUnsaved);
	vi.mocked(exportSavedScene).mockClear();
	await scene.reload!.fromNews!(editor, join(project(), "assets/house.scene") as never);
	expect(exportSavedScene).toHaveBeenCalledTimes(exports);
});
