/*
 * Puts an exported scene's folder and file on disk, removes the scene, and expects both to be gone
 * or both kept.
 */
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { project, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { removeExportedScene } from "./exported-scene.ts";

// Vitest hoists this above the imports, so exported-scene.ts gets the replacement too.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

startWithSceneFolder();

// Twins are compared in lower case, so "Room" keeps what "room" was exported to.
test.each([
	["assets/my.room.scene", [], "my", false],
	["assets/room.scene", ["assets/old/Room.scene"], "room", true],
	// The assets of all scenes lie there.
	["assets/assets.scene", [], "assets", true],
])("what %s was exported to goes, unless others need it (%j)", async (scene, others, name, stays) => {
	const exported = ["", ".korvale"].map((ending) => join(project(), "public/scene", name + ending)) as [string, string];
	// Also creates public/scene, without which the next write would fail.
	await mkdir(exported[0], { recursive: true });
	await writeFile(exported[1], "{}");
	await removeExportedScene(project(), scene, others);
	expect(exported.map(existsSync)).toEqual([stays, stays]);
});
