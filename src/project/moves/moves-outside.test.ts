/*
 * Moves images and a script behind the editor's back, with plain file system calls, and checks
 * that a reopened scene refers to their new paths. A first save comes before the move, since a
 * move can only be told by comparing with an earlier state. The second test calls the search
 * directly, three times in a row, where each call compares with the note that the one before has
 * written.
 */
import { mkdirSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { files } from "desktop-shell/page";
import { MeshBuilder, type PBRMaterial, PBRMaterial as Surface, Texture } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { openScene, project, scenePath, startWithOpenProject, trouble } from "../../../tests/support/scene-folder.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { saveScene } from "../save/scene.ts";
import { recordMovesOutside } from "./moves-outside.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithOpenProject();

/** Of equal size and date, as archives unpack them. */
const images = ["stone.tga", "wood.tga"];

/** As `mv` does, in a terminal. */
function sortIntoFolder() {
	mkdirSync(join(project(), "assets/textures"));
	mkdirSync(join(project(), "src/things"));
	for (const name of images) {
		renameSync(join(project(), "assets", name), join(project(), "assets/textures", name));
	}
	renameSync(join(project(), "src/turn.ts"), join(project(), "src/things/turn.ts"));
}

test.each([true, false])("a scene finds what a terminal has moved, saved afterwards: %s", async (isSavedAfterwards) => {
	writeFileSync(projectConfiguration.path!, "{}");
	mkdirSync(join(project(), "src"));
	writeFileSync(join(project(), "src/turn.ts"), "export default class Turn {}");
	const { editor, scene, lines } = createSceneEditor({ projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });
	for (const name of images) {
		// Cut to 12 characters, the contents become "the image st" and "the image wo": different
		// images of equal size. With the equal dates below, only the file name tells which is
		// which.
		writeFileSync(join(project(), "assets", name), `the image ${name}`.slice(0, 12));
		utimesSync(join(project(), "assets", name), 1_700_000_000, 1_700_000_000);
		const material = new Surface(name, scene);
		material.albedoTexture = new Texture(`assets/${name}`, scene);
		const box = MeshBuilder.CreateBox(name, {}, scene);
		box.material = material;
		// The key is relative to src, so the script at src/turn.ts becomes "things/turn.ts" after
		// the move.
		box.metadata = { scripts: [{ key: "turn.ts", enabled: true, values: {} }] };
	}
	const save = () => saveScene(editor, project(), scenePath());
	expect(await save()).toBe(true);

	sortIntoFolder();
	// The window still holds the old paths here, and this save must not bring them back.
	if (isSavedAfterwards) {
		expect(await save()).toBe(true);
	}
	expect(trouble(lines)).toEqual([]);
	const { scene: reopened } = await openScene();
	for (const name of images) {
		const box = reopened.getMeshByName(name)!;
		expect((box.material as PBRMaterial).albedoTexture!.name).toBe(`assets/textures/${name}`);
		expect(box.metadata!.scripts[0].key).toBe("things/turn.ts");
	}
});

test("what lies in a folder that can't be read any more hasn't moved to where a copy is", async () => {
	mkdirSync(join(project(), "assets/textures"), { recursive: true });
	const [image, copy] = ["textures/wood.png", "copy.png"].map((name) => join(project(), "assets", name)) as [string, string];
	const write = (path: string) => {
		writeFileSync(path, "wood");
		utimesSync(path, 1_700_000_000, 1_700_000_000);
	};
	write(image);
	// With no note yet, nothing can be gone, so this call returns no moves and only notes the
	// image.
	expect(await recordMovesOutside(project())).toEqual([]);

	write(copy);
	const { listTree } = files;
	// Reports the folder as unreadable and leaves out its files. If the image counted as gone, the
	// copy, with its equal ending, size and date, would be taken for its new place.
	const reading = vi.spyOn(files, "listTree").mockImplementation(async (folder, links, onUnreadable, shallow) => {
		onUnreadable?.("textures");
		return new Map([...(await listTree(folder, links, onUnreadable, shallow))].filter(([name]) => !name.startsWith("textures/")));
	});
	expect(await recordMovesOutside(project())).toEqual([]);
	reading.mockRestore();
	expect(await recordMovesOutside(project())).toEqual([]);
});
