import { readdirSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { PointLight, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { project, startWithOpenProject } from "../../../../../tests/support/scene-folder.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { exportRows } from "./export-rows.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

startWithOpenProject();

test("lamps become files, whether they hang in the clustered container or not", async () => {
	const { editor, scene } = createSceneEditor();
	const lamps = ["plain", "clustered"].map((name) => new PointLight(name, Vector3.Zero(), scene));
	editor.layout.preview.clusteredLightContainer!.addLight(lamps[1]!);
	const browsedPath = join(project(), "assets/lamps");
	await mkdir(browsedPath);
	const browser: unknown = {
		props: { editor },
		state: { browsedPath },
		projectFolder: project(),
		isAssetsFolder: () => true,
		refreshAll: async () => {},
	};
	await exportRows(
		browser as EditorAssetsBrowser,
		lamps.map(({ id }) => id),
	);
	expect(readdirSync(browsedPath).sort()).toEqual(["clustered.korvale", "plain.korvale"]);
});
