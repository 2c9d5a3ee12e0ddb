import { MeshBuilder, type PlainRecord } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { openScene, project, readFolder, scenePath, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { saveScene } from "../../project/save/scene.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

const box = { width: 100, height: 100, depth: 100, sideOrientation: 0 };
const ground = { width: 10, height: 10, subdivisions: 2 };
const hills = { ...ground, heightMapTexturePath: "assets/hills.png", minHeight: 0, maxHeight: 5 };

test.each<[type: string, fitting: PlainRecord, other: PlainRecord]>([
	["Box", { ...box, height: 250 }, box],
	["Box", { ...box, sideOrientation: 1 }, box],
	["Ground", { ...hills, width: 20 }, hills],
])("of a %s in an older scene, the values that fit the geometry count for all that share it", async (type, fitting, other) => {
	const { editor, scene } = createSceneEditor();
	const build = type === "Box" ? MeshBuilder.CreateBox : MeshBuilder.CreateGround;
	const meshes = [giveNewIds(build("first", fitting, scene))];
	giveNewIds(meshes[0]!.geometry!);
	meshes.push(giveNewIds(meshes[0]!.clone("second")!), giveNewIds(meshes[0]!.clone("third")!));
	for (const [index, mesh] of meshes.entries()) {
		mesh.metadata = { type, ...(index === 1 ? fitting : other), price: index };
	}
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const { scene: opened, save } = await openScene();
	const expected = meshes.map((_, price) => expect.objectContaining({ ...fitting, price }));
	expect(meshes.map(({ name }) => opened.getMeshByName(name)!.metadata)).toEqual(expected);
	expect(await save()).toBe(true);
	const stored = Object.entries(await readFolder()).flatMap(([name, text]) => (name.startsWith("meshes/") ? JSON.parse(text).meshes : []));
	expect(stored.map(({ metadata }) => metadata).toSorted((a, b) => a.price - b.price)).toEqual(expected);
});
