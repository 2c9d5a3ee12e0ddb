/*
 * Checks which paths count as scripts of a project, and the names they get.
 */
import { expect, test, vi } from "vitest";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import { getScriptKey } from "./tools.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

test("scripts are named by their place among the project's sources", () => {
	projectConfiguration.path = "/work/game/project.kvleditor";
	// The extension may be in capitals. The last path fails because the folder is compared with
	// its closing slash.
	const paths = ["/work/game/src/player/a.ts", "/work/game/src/B.TSX", "/work/game/a.ts", "/work/game/src/a.png", "/work/game2/src/a.ts"];
	expect(paths.map(getScriptKey)).toEqual(["player/a.ts", "B.TSX", null, null, null]);
});
