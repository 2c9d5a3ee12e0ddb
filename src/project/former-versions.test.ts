/*
 * Opens a copy of a stored template project, saves its scene, and compares the folder before and
 * after. The copy keeps the fixture itself untouched by the save.
 */
import { readdirSync } from "node:fs";
import { cp } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test, vi } from "vitest";
import { compare, openScene, project, readFolder, scenePath, startWithOpenProject, trouble } from "../../tests/support/scene-folder.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

startWithOpenProject();

// Projects as a template of that version has made them. Never change one: when the files of scenes change, add the next version beside it.
test.each(["5.5.3"])("a project of version %s opens with all that it has, and saving it loses nothing", async (version) => {
	await cp(fileURLToPath(new URL(`../../tests/fixtures/template-${version}`, import.meta.url)), project(), { recursive: true });
	await cp(join(project(), "assets/example.scene"), scenePath(), { recursive: true });
	// Must be read before the scene is opened and saved, since it is the state to compare with.
	const saved = await readFolder();
	const { scene, save, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	// File names serve as the expected ids: "abc.json" in "meshes" demands a node "abc".
	const ids = ["meshes", "lights", "cameras"].flatMap((folder) =>
		readdirSync(join(scenePath(), folder)).map((entry) => entry.replace(".json", "")),
	);
	expect(ids.filter((id) => !scene.getNodeById(id))).toEqual([]);
	expect(await save()).toBe(true);
	const left = await readFolder();
	// Only names that are absent after the save count, so rewritten or added files are fine.
	expect(compare(saved, left).filter((name) => !Object.hasOwn(left, name))).toEqual([]);
});
