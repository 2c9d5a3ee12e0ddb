/*
 * Checks which files exportRows leaves on disk. Each case builds nodes in a scene, exports them by
 * id into a folder made for it, and compares the directory listing with the expected names. The
 * browser is a plain object that has just the members exportRows reads.
 */
import { readdirSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { type Node, PointLight, type Scene, TransformNode, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../../../tests/support/scene-editor.ts";
import { project, startWithOpenProject } from "../../../../../tests/support/scene-folder.ts";
import { findLightCluster } from "../../../../tools/light/cluster.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { exportRows } from "./export-rows.ts";

// Vitest hoists this above the imports, so the modules under test already get the file shell when
// they load.
vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

startWithOpenProject();

test.each<[string, (scene: Scene) => Node[], string[]]>([
	[
		"rows of one name that are dropped together become a file each",
		(scene) => ["Chair", "Chair", "Chair"].map((name) => new TransformNode(name, scene)),
		["Chair 1.korvale", "Chair 2.korvale", "Chair.korvale"],
	],
	[
		"lamps become files, whether they hang in the clustered container or not",
		(scene) => {
			const lamps = ["plain", "clustered"].map((name) => new PointLight(name, Vector3.Zero(), scene));
			findLightCluster(scene)!.addLight(lamps[1]!);
			return lamps;
		},
		["clustered.korvale", "plain.korvale"],
	],
])("%s", async (_, create, expected) => {
	const { editor, scene } = createSceneEditor();
	const rows = create(scene);
	const browsedPath = join(project(), "assets/rows");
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
		rows.map(({ id }) => id),
	);
	// The expected names are in sorted order too: "Chair 1.korvale" precedes "Chair.korvale"
	// because a space sorts before a dot.
	expect(readdirSync(browsedPath).sort()).toEqual(expected);
});
