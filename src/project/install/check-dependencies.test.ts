import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { clean } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { checkDependencies, provideDependencies } from "./check-dependencies.ts";
import { provideKorvalePackages } from "./korvale-packages.ts";
import { installDependencies } from "./package-managers.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("./korvale-packages.ts", () => ({
	toolsPackage: "tools",
	commandLinePackage: "cli",
	provideKorvalePackages: vi.fn(async () => (name: string) => name),
}));
vi.mock("./package-managers.ts", () => ({
	installDependencies: vi.fn(async () => {}),
	installKorvaleEditorTools: async () => {},
	installKorvaleEditorCLI: async () => {},
}));
vi.mock("../../tools/process.ts", () => ({ isPackageManagerAvailable: async () => true }));

test("packages that could not be installed, such as without a network, are installed by the next Play", async () => {
	const { editor } = createSceneEditor({ projectPath: "/game/project.kvleditor" });
	const setState = vi.fn();
	Object.assign(editor.layout.preview, { setState });
	vi.mocked(installDependencies).mockRejectedValueOnce(new Error("no network"));
	void checkDependencies(editor, { directory: "/game", path: "/game/project.kvleditor", packageManager: "npm" });
	expect(await provideDependencies(editor)).toBe(true);
	expect(setState.mock.calls.map(([state]) => state)).toEqual([
		{ playEnabled: false, playDisabledReason: expect.stringContaining("still installing") },
		{ playEnabled: true, playDisabledReason: expect.stringContaining("Play tries it again") },
		{ playEnabled: false, playDisabledReason: expect.stringContaining("still installing") },
		{ playEnabled: true, playDisabledReason: "" },
	]);
	expect(await provideDependencies(editor)).toBe(true);
	expect(installDependencies).toHaveBeenCalledTimes(2);
});

test("who only looks at an old commit hears which files the opening has changed", async () => {
	const directory = await mkdtemp(join(tmpdir(), "old-commit-"));
	onTestFinished(() => clean(directory));
	const write = (build: number) => writeFile(join(directory, "package.json"), `{ "build": ${build} }`);
	await write(1);
	const { editor, lines } = createSceneEditor();
	Object.assign(editor.layout.preview, { setState() {} });
	const open = () => checkDependencies(editor, { directory, path: join(directory, "project.kvleditor"), packageManager: "npm" });
	await open();
	expect(lines).toEqual([]);
	vi.mocked(provideKorvalePackages).mockImplementationOnce(async () => {
		await write(2);
		return (name) => name;
	});
	await open();
	expect(lines).toEqual([expect.stringContaining("git restore")]);
});
