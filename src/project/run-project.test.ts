/*
 * Checks that starting a project's dev process waits for its packages: the installation is a
 * promise that the test holds open, and the package manager may be started only after it resolves
 * with true.
 */
import { Observable } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { provideDependencies } from "./install/check-dependencies.ts";
import { startPackageManager } from "./install/package-managers.ts";
import { startProjectDevProcess } from "./run-project.tsx";

// Vitest hoists these calls above the imports, so the tested module already loads with the mocks.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../tools/process.ts", () => ({ isPackageManagerAvailable: async () => true }));
vi.mock("./install/check-dependencies.ts", () => ({ provideDependencies: vi.fn() }));
vi.mock("./install/package-managers.ts", () => ({ startPackageManager: vi.fn() }));
vi.mock("./load/trust.ts", () => ({ askForTrust: async () => true }));

test("a project runs once its packages are installed", async () => {
	const { editor } = createSceneEditor({ projectPath: "/game/project.kvleditor", packageManager: "npm" });
	// The promise below runs its executor at once, which puts its `resolve` here.
	let finishInstallation = (_hasSucceeded: boolean) => {};
	vi.mocked(provideDependencies).mockReturnValue(new Promise((resolve) => (finishInstallation = resolve)));
	const terminal = { onGetDataObservable: new Observable(), onExitObservable: new Observable() };
	vi.mocked(startPackageManager).mockResolvedValue(terminal as never); // all that is used of it
	const start = startProjectDevProcess(editor);
	await vi.waitFor(() => expect(provideDependencies).toHaveBeenCalled());
	// Lets pending promise callbacks run first; otherwise a start that came too early could go
	// unnoticed by the next check.
	await new Promise((resolve) => setTimeout(resolve));
	expect(startPackageManager).not.toHaveBeenCalled();
	finishInstallation(true);
	await start;
	// The folder comes from the project's path: "/game/project.kvleditor" gives "/game".
	expect(startPackageManager).toHaveBeenCalledWith("npm", "serve", "/game");
});
