import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { TransformNode } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { project, startWithOpenProject } from "../../../../../tests/support/scene-folder.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { exportRows } from "./export-rows.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));
vi.mock("../../../../project/progress.tsx", () => import("../../../../../tests/support/progress.ts"));

startWithOpenProject();

test("rows of one name that are dropped together become a file each", async () => {
	const { editor, scene } = createSceneEditor();
	const chairs = ["Chair", "Chair", "Chair"].map((name) => new TransformNode(name, scene));
	const browser = {
		props: { editor },
		state: { browsedPath: join(project(), "assets") },
		projectFolder: project(),
		isAssetsFolder: () => true,
		refreshAll: async () => {},
	};
	const ids = chairs.map(({ id }) => id);
	await exportRows(browser as unknown as EditorAssetsBrowser, ids); // what it uses of the panel
	const files = (await readdir(join(project(), "assets"))).filter((name) => name.endsWith(".korvale"));
	expect(files.sort()).toEqual(["Chair 1.korvale", "Chair 2.korvale", "Chair.korvale"]);
});
