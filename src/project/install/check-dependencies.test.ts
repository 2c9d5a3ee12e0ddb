import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { checkDependencies, provideDependencies } from "./check-dependencies.ts";
import { installDependencies } from "./package-managers.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("./korvale-packages.ts", () => ({
	toolsPackage: "tools",
	commandLinePackage: "cli",
	provideKorvalePackages: async () => (name: string) => name,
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
