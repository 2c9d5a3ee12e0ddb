import { cp, mkdir, mkdtemp, readdir, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildEveryKind } from "../../tests/support/every-kind.ts";
import { clean, shell } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { loadScene } from "./load/scene.ts";
import { saveScene } from "./save/scene.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => ({
	SceneProgressComponent: class {
		step() {}
		setName() {}
		dispose() {}
	},
	showProgress: async (Type: new () => object) => new Type(),
}));

let project = "";
let scenePath = "";

beforeEach(async () => {
	shell.reset();
	project = await mkdtemp(join(tmpdir(), "scene-"));
	scenePath = join(project, "assets/main.scene");
	shell.trash = join(project, "trash");
	await mkdir(shell.trash);
	await mkdir(scenePath, { recursive: true });
});

afterEach(() => clean(project));

async function readFolder(folder = scenePath): Promise<Record<string, string>> {
	const names = await readdir(folder, { recursive: true, withFileTypes: true });
	const files = names.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
	return Object.fromEntries(
		await Promise.all(files.sort().map(async (path) => [path.slice(folder.length + 1), await readFile(path, "latin1")])),
	);
}

async function saveEveryKind() {
	const { editor, scene, lines } = createSceneEditor();
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	expect(await saveScene(editor, project, scenePath)).toBe(true);
	expect(lines.filter((line) => !line.startsWith("log"))).toEqual([]);
	return readFolder();
}

async function load() {
	const window = createSceneEditor();
	await loadScene(window.editor, project, scenePath);
	return window;
}

test("a scene that is loaded and saved is the same, byte for byte", async () => {
	const before = await saveEveryKind();
	const { editor, lines } = await load();
	expect(lines.filter((line) => !line.startsWith("log"))).toEqual([]);

	// Into an empty folder, so that every file is written anew.
	const copy = join(project, "copy");
	await cp(scenePath, copy, { recursive: true });
	await clean(scenePath);
	await mkdir(scenePath);
	expect(await saveScene(editor, project, scenePath)).toBe(true);
	const after = await readFolder();
	expect(Object.keys(after)).toEqual(Object.keys(before));
	for (const [name, content] of Object.entries(before)) {
		expect(after[name], name).toBe(content);
	}
});
