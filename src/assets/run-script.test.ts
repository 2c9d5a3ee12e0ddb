/*
 * Runs scripts through the menu entry itself, with the shell, the question of trust and the
 * compiler replaced. The replaced loader returns the shared object "script", into which each run
 * puts its own "main". The edit state before and after a run tells whether something counts as
 * unsaved.
 */
import { MeshBuilder } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import type { Editor } from "../editor/main.tsx";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { getEditState } from "../tools/undoredo.ts";
import type { AssetProps } from "./kind.ts";
import { getScriptMenu } from "./run-script.ts";

/**
 * vi.mock is moved above the imports, so an object that its factory names has to be hoisted with
 * it.
 */
const script = vi.hoisted(() => ({ main: (_editor: Editor): unknown => undefined }));

vi.mock("desktop-shell/page", async () => ({
	...(await import("../../tests/support/file-shell.ts")),
	currentWindow: { endLoops: () => () => {} },
	modules: { requireAnew: () => script },
}));
vi.mock("../project/load/trust.ts", () => ({ askForTrust: async () => true }));
vi.mock("../tools/scripts/compile-script.ts", () => ({ compileScriptFromAssets: async () => "/project/.kvleditor/scripts/make.cjs" }));

test("what a script has built counts as unsaved, also when it fails then, which is told", async () => {
	projectConfiguration.path = "/project/project.kvleditor";
	const editor = createSceneEditor().editor as Editor;
	const errors: string[] = [];
	Object.assign(editor.layout, { assets: { projectFolder: "/project" }, console: { error: (text: string) => errors.push(text) } });
	const run = async (main: typeof script.main) => {
		script.main = main;
		const before = getEditState();
		await getScriptMenu({ editor, path: "/project/assets/make.js" } as AssetProps)[0]![0]!.run!({} as never);
		// Compared as text, so that a new object with equal content counts as no change.
		return JSON.stringify(getEditState()) !== JSON.stringify(before);
	};
	const build = ({ layout }: Editor) => MeshBuilder.CreateBox("tree", { size: 100 }, layout.preview.scene!);
	expect(await run(build)).toBe(true);
	expect(errors).toEqual([]);
	const fail = async (editor: Editor) => {
		build(editor);
		throw new Error("no more trees");
	};
	expect(await run(fail)).toBe(true);
	// The successful run before has added nothing to this list, so the failure is told exactly
	// once.
	expect(errors).toEqual(["Failed to run script: no more trees"]);
});
