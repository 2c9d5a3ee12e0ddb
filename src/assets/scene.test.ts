import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { application } from "desktop-shell/page";
import { expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { project, startWithOpenProject } from "../../tests/support/scene-folder.ts";
import type { Editor } from "../editor/main.tsx";
import { scene } from "./scene.tsx";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../ui/dialog.tsx", () => ({ showPrompt: async () => "Level", showConfirm: async () => false }));

startWithOpenProject();

test("a new scene comes into its folder whole: the assets browser would go on showing it without its picture", async () => {
	const { editor } = createSceneEditor({ projectPath: join(project(), "project.kvleditor") });
	Object.assign(editor.layout, { assets: { refreshItems: async () => {}, setSelectedFile() {} } });
	application.folder = process.cwd();
	const path = join(project(), "assets/Level.scene");
	shell.beforeChange = (operation) => expect(existsSync(path), operation).toBe(false);
	const [creation] = scene.create![0]!.filter((entry) => "make" in entry);
	await creation!.make(editor as Editor, join(project(), "assets")); // the members that it uses
	expect(await readdir(path)).toEqual(["config.json", "preview.png"]);
	expect(await readdir(join(project(), "assets"))).toEqual(["Level.scene", "main.scene"]);
});
