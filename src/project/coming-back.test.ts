import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Color3, type PBRMaterial } from "korvale";
import { expect, test, vi } from "vitest";
import {
	createScene,
	openScene,
	project,
	readFolder,
	startWithOpenProject,
	trouble,
	writeFolder,
} from "../../tests/support/scene-folder.ts";
import { forgetMoves, forgetOldPaths, listRecordedMoves, recordMoves } from "./moves/asset-moves.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithOpenProject();

const inProject = (name: string) => join(project(), name);

test("a scene that comes back from the trash finds its pictures where they lie by now, and names them so after a save", async () => {
	const { saved } = await createScene();
	const [oldPath, newPath] = ["assets/wood.png", "assets/textures/wood.png"];
	const moves = new Map([[oldPath, newPath]]);
	await mkdir(inProject("assets/textures"));
	await writeFile(inProject(oldPath), "");
	await recordMoves(project(), moves, async () => {
		await rename(inProject(oldPath), inProject(newPath));
		return [];
	});
	await forgetMoves(project(), moves);
	expect([...(await listRecordedMoves(project()))]).toEqual([]);
	await writeFolder(saved);
	const { scene, save } = await openScene();
	expect((scene.getMeshById("box")!.material as PBRMaterial).albedoTexture!.name).toBe(newPath);
	expect([...(await listRecordedMoves(project()))]).toEqual([[oldPath, newPath]]);
	expect(await save()).toBe(true);
	expect(JSON.stringify(await readFolder())).not.toContain(`"${oldPath}`);

	// Another picture takes the old name, and is what a scene means from then on.
	await forgetOldPaths(project(), (path) => path === oldPath);
	await writeFolder(saved);
	const again = await openScene();
	expect((again.scene.getMeshById("box")!.material as PBRMaterial).albedoTexture!.name).toBe(oldPath);
});

test("a scene keeps the look that a material got while its file was gone, and the file that comes back stays as it is", async () => {
	const { scene } = await createScene();
	const path = inProject("assets/paint.material");
	const text = JSON.stringify(scene.getMeshById("box")!.material!.serialize());
	await writeFile(path, text);
	const open = async () => {
		const window = await openScene();
		return { ...window, material: window.scene.getMeshById("box")!.material as PBRMaterial };
	};
	const first = await open();
	expect(await first.save()).toBe(true);
	await rm(path);
	const second = await open();
	second.material.albedoColor = new Color3(1, 0, 0);
	expect(await second.save()).toBe(true);
	await writeFile(path, text);
	for (const news of [[expect.stringContaining("is back")], []]) {
		const { material, save, lines } = await open();
		expect([material.albedoColor.asArray(), trouble(lines)]).toEqual([[1, 0, 0], news]);
		expect(material.uniqueId).not.toBe(first.material.uniqueId);
		expect(await save()).toBe(true);
	}
	expect(await readFile(path, "utf8")).toBe(text);
});
