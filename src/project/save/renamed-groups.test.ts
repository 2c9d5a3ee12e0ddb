/*
 * Renames an animation group, saves the scene and checks what becomes of the cinematics that
 * mention the group by name. The tests put cinematics beside the scene in the assets folder, and
 * compare their text on disk and the console's lines afterwards. Lines are cleared before a save,
 * so that only its own are judged.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { createScene, project, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { renameAnimationGroup } from "../../kinds/animation-group.ts";
import { saveScene } from "./scene.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

const inAssets = (name: string) => join(project(), "assets", name);

async function write(name: string, text: string): Promise<void> {
	await mkdir(dirname(inAssets(name)), { recursive: true });
	await writeFile(inAssets(name), text);
}

/** As another program may have written it. */
const cinematic = (name: string) =>
	`{ "name": "Walk\\/run",\r\n\t"tracks": [{ "animationGroup" : ${name}, "animationGroups": [] }, { "animationGroup": "Other" }] }`;

test("after a save, cinematics refer to a renamed animation group by its new name", async () => {
	const { editor, scene, lines } = await createScene();
	// The slash is escaped, so the name equals "Walk/run" only once it is parsed. The odd spacing
	// has to survive the replacement.
	await write("films/trailer.cinematic", cinematic('"Walk\\/run"'));
	// The file name resembles the former name, but the name inside differs. The content decides,
	// so the former name isn't taken.
	await write("yard.scene/animationGroups/Walk_run_7.json", '{ "name": "Walk_run" }');
	renameAnimationGroup(scene.animationGroups[0]!, 'A "slow" walk');
	const readCinematic = () => readFile(inAssets("films/trailer.cinematic"), "utf8");
	expect(await readCinematic()).toBe(cinematic('"Walk\\/run"'));
	lines.length = 0;
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	expect([await readCinematic(), trouble(lines)]).toEqual([cinematic('"A \\"slow\\" walk"'), []]);
});

test("where another group of the project has the former name, they stay, and the user hears which", async () => {
	const { editor, scene, lines } = await createScene();
	renameAnimationGroup(scene.animationGroups[0]!, "Stroll");
	await write("trailer.cinematic", cinematic('"Walk/run"'));
	await write("garden.cinematic", cinematic('"Wind"'));
	lines.length = 0;
	await write("yard.scene/animationGroups/walk.json", '{ "name": "Walk/run" }');
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	expect(await readFile(inAssets("trailer.cinematic"), "utf8")).toBe(cinematic('"Walk/run"'));
	// One warning, for the trailer alone: "Wind" was never renamed, so the other cinematic is none
	// of its business.
	expect(trouble(lines)).toEqual([expect.stringMatching(/^warn: .*trailer\.cinematic\.$/)]);
	lines.length = 0;
	// A former name is followed once, and the next save doesn't repeat the warning.
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	expect(trouble(lines)).toEqual([]);
});
