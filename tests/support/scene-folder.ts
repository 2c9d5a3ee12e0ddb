import { rmSync, statSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { Tools } from "korvale";
import { afterEach, beforeEach, expect, vi } from "vitest";
import { loadScene } from "../../src/project/load/scene.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { projectConfiguration } from "../../src/tools/project-configuration.ts";
import { tellSceneIsRead } from "../../src/tools/scene/animation-preview.ts";
import { buildEveryKind } from "./every-kind.ts";
import { clean, shell } from "./file-shell.ts";
import { createSceneEditor } from "./scene-editor.ts";

// Tests of scene folders on the real disk. They mock "desktop-shell/page" with file-shell.ts and the progress dialog
// with progress.ts.

let projectFolder = "";

export const project = () => projectFolder;
export const scenePath = () => join(projectFolder, "assets/main.scene");

/** Gives each test of a file an empty scene folder in a project of its own. */
export function startWithSceneFolder() {
	beforeEach(async () => {
		shell.reset();
		projectFolder = await mkdtemp(join(tmpdir(), "scene-"));
		shell.trash = join(projectFolder, "trash");
		await mkdir(shell.trash);
		await mkdir(scenePath(), { recursive: true });
	});
	afterEach(() => clean(projectFolder));
}

/** The same, with the project open. */
export function startWithOpenProject() {
	startWithSceneFolder();
	beforeEach(() => {
		projectConfiguration.path = join(projectFolder, "project.kvleditor");
		return () => {
			projectConfiguration.path = null;
		};
	});
}

/** File → content, a character for each byte. */
export type Folder = Record<string, string>;

/** Hidden files are somebody's work in progress. */
export async function readFolder(folder = scenePath()): Promise<Folder> {
	const entries = await readdir(folder, { recursive: true, withFileTypes: true });
	const paths = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));
	const visible = paths.filter((path) => !path.split("/").some((part) => part.startsWith("."))).sort();
	return Object.fromEntries(await Promise.all(visible.map(async (path) => [path, await readFile(join(folder, path), "latin1")])));
}

export async function writeFolder(folder: Folder): Promise<void> {
	await rm(scenePath(), { recursive: true, force: true });
	for (const [name, content] of Object.entries(folder)) {
		await mkdir(dirname(join(scenePath(), name)), { recursive: true });
		await writeFile(join(scenePath(), name), content, "latin1");
	}
}

/** Names of the files that differ, those that one of the two lacks included. */
export const compare = (before: Folder, after: Folder): string[] =>
	[...new Set([...Object.keys(before), ...Object.keys(after)])].filter((name) => before[name] !== after[name]).sort();

/** What the console shows beside mere messages, and beside the images: only pages can load them. */
export const trouble = (lines: string[]): string[] => lines.filter((line) => !/^log|^error: Can't load ".+\.(png|env|3dl)"/.test(line));

/** A window with the scene of every kind, saved. */
export async function createScene() {
	const window = createSceneEditor();
	await buildEveryKind(window.scene, window.editor.layout.preview.clusteredLightContainer!);
	expect(await saveScene(window.editor, projectFolder, scenePath())).toBe(true);
	tellSceneIsRead(window.editor);
	expect(trouble(window.lines)).toEqual([]);
	return { ...window, saved: await readFolder() };
}

/** The scene in another window. */
export async function openScene() {
	const window = createSceneEditor();
	await loadScene(window.editor, projectFolder, scenePath());
	return { ...window, save: () => saveScene(window.editor, projectFolder, scenePath()) };
}

/** File systems count time in steps of some milliseconds. Resolves when what is written now is newer than the file. */
export async function untilNewerThan(path: string): Promise<void> {
	const probe = join(project(), "probe");
	await vi.waitUntil(
		() => {
			writeFileSync(probe, "");
			return statSync(probe).mtimeMs > statSync(path).mtimeMs;
		},
		{ interval: 1 },
	);
	rmSync(probe);
}

/** Files are read in their order. */
export function numberIds() {
	let lastId = 0;
	vi.spyOn(Tools, "RandomId").mockImplementation(() => `id-${1000 + lastId++}`);
}
