/*
 * Runs the navigation mesh tab against a folder on disk, without rendering it, and checks that it
 * refuses to rebuild in a scene that only links to the one its meshes belong to. The helper
 * builds, notes what the scene shows, then saves and closes the tab. The test calls it in the
 * house first and in the town second, and the files from the first call are the measure for the
 * second.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { MeshBuilder } from "korvale";
import { expect, test, vi } from "vitest";
import { openProject } from "../../../../tests/support/node-game.ts";
import type { SceneEditor } from "../../../../tests/support/scene-editor.ts";
import { project, readFolder, startWithOpenProject } from "../../../../tests/support/scene-folder.ts";
import { createSceneLink } from "../../../project/load/scene-link.ts";
import { saveScene } from "../../../project/save/scene.ts";
import type { Editor } from "../../main.tsx";
import { createNavMeshConfiguration } from "./configuration.ts";
import NavMeshEditor from "./editor.tsx";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
vi.mock("../../asset-file/watch.ts", () => ({ watchAsset: () => () => {} }));
vi.mock("../../../tools/dom.ts", () => ({ commitTypedText() {} }));

startWithOpenProject();

const walk = () => join(project(), "assets/walk.navmesh");

/** Opens the tab, builds the navigation mesh and saves it. Answers what it shows in the scene. */
async function rebuild({ editor, scene }: SceneEditor): Promise<string[]> {
	const tab = new NavMeshEditor({ editor: editor as Editor, absolutePath: walk(), tab: "walk" });
	// The component isn't mounted, so React couldn't update it. Only rendering reads the state, so
	// nothing here misses it.
	tab.setState = tab.forceUpdate = () => {};
	await tab.componentDidMount();
	await tab.updateNavMesh();
	// Has to come before the unmounting, which disposes the overlays.
	const shown = scene.meshes.map(({ name }) => name).filter((name) => name.startsWith("navmesh"));
	await tab.save();
	tab.componentWillUnmount();
	return shown;
}

test("the navigation mesh of a house isn't built anew where another scene has put the house", async () => {
	const house = openProject();
	const floor = MeshBuilder.CreateGround("floor", { width: 1000, height: 1000 }, house.scene);
	await mkdir(walk());
	const configuration = { ...createNavMeshConfiguration(), staticMeshes: [{ id: floor.id, enabled: true }] };
	await writeFile(join(walk(), "config.json"), JSON.stringify(configuration));
	expect(await rebuild(house)).toEqual(["navmesh", "navmesh floors"]);
	const built = await readFolder(walk());
	expect(Object.keys(built)).toEqual(["config.json", "navmesh.bin", "tilecache.bin"]);

	const folder = join(project(), "assets/house.scene");
	await mkdir(folder);
	await saveScene(house.editor, project(), folder);
	const town = openProject();
	(await createSceneLink(town.editor, folder))!.position.x = 5000;
	// The generation throws before it makes a mesh, so the tab keeps the data it has read, and
	// saving writes the same bytes again.
	expect(await rebuild(town)).toEqual([]);
	expect(town.lines).toEqual([expect.stringContaining("Open that scene to rebuild it")]);
	expect(await readFolder(walk())).toEqual(built);
});
