import { execFile } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Mesh, MeshBuilder, type Scene, TransformNode } from "korvale";
import { expect, vi } from "vitest";
import { loadScene } from "../../src/project/load/scene.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { gitIn } from "./git.ts";
import { createSceneEditor } from "./scene-editor.ts";
import { createScene, project, scenePath } from "./scene-folder.ts";

// Two people work in one scene, each in a clone of the project, and git joins what they have made.

export class Clone {
	constructor(
		readonly folder: string,
		private readonly _scene = "assets/main.scene",
	) {}

	git(...args: string[]) {
		return gitIn(this.folder, ...args);
	}

	pathOf(name: string) {
		return join(this.folder, this._scene, name);
	}

	async read(name: string) {
		return JSON.parse(await readFile(this.pathOf(name), "utf8"));
	}

	async change(name: string, edit: (text: string) => string) {
		await writeFile(this.pathOf(name), edit(await readFile(this.pathOf(name), "utf8")));
	}

	async open() {
		const window = createSceneEditor();
		await loadScene(window.editor, this.folder, this.pathOf(""));
		return { ...window, save: () => saveScene(window.editor, this.folder, this.pathOf("")) };
	}

	commit() {
		this.git("add", "-A");
		this.git("commit", "-q", "--allow-empty", "-m", "Work");
	}

	/** Opens the scene, saves what `edit` makes of it, and commits. */
	async edit(edit: (scene: Scene) => unknown) {
		const { scene, save } = await this.open();
		await edit(scene);
		expect(await save()).toBe(true);
		this.commit();
	}
}

/** The editor starts again, and has forgotten all that it knew. Returns what it tells of a merge that isn't committed yet. */
export async function restart(clone: Clone): Promise<string[]> {
	vi.resetModules();
	const { mergeConflicts } = await import("../../src/project/git/merge-conflicts.ts");
	const lines: string[] = [];
	const log = (line: string) => void lines.push(line);
	await mergeConflicts(clone.folder, { log, warn: log });
	return lines;
}

export const modelParts = ["car", "body", "wheel", "door"];

/** Like an import: a model of many objects. */
export function addModel(scene: Scene) {
	const car = Object.assign(new Mesh("car.glb", scene), { id: "car" });
	const body = Object.assign(new TransformNode("Body", scene), { id: "body", parent: car });
	for (const id of ["wheel", "door"]) {
		Object.assign(MeshBuilder.CreateBox(id, {}, scene), { id, parent: body }).geometry!.id = id;
	}
}

/** Both hold the scene of every kind, and what `fill` adds. */
export async function startTwoClones(fill = (_: Scene) => {}): Promise<[Clone, Clone]> {
	const { editor, scene } = await createScene();
	fill(scene);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const mine = new Clone(project());
	await writeFile(join(project(), ".gitignore"), "trash\ntheirs\n.kvleditor\n");
	mine.git("init", "-q", "-b", "main");
	mine.commit();
	const theirs = new Clone(join(project(), "theirs"));
	await mkdir(theirs.folder);
	mine.git("clone", "-q", ".", theirs.folder);
	mine.git("remote", "add", "origin", theirs.folder);
	return [mine, theirs];
}

/** While something else goes on. False when git refuses, or can't merge everything. */
export const pullMeanwhile = ({ folder }: Clone): Promise<boolean> =>
	new Promise((resolve) => {
		const identity = ["-c", "user.name=Test", "-c", "user.email=test@localhost", "-c", "gc.auto=0"];
		execFile("git", [...identity, "pull", "-q", "--no-rebase", "--no-edit", "origin", "main"], { cwd: folder }, (error) => resolve(!error));
	});

/** Throws when git can't merge everything. */
export const pull = (clone: Clone) => clone.git("pull", "-q", "--no-rebase", "--no-edit", "origin", "main");
