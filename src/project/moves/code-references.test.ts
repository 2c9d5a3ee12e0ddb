/*
 * Writes three small scripts into a temporary folder and asks `findCodeReferences` which of their
 * texts would have to change. No file is moved: `find` passes only pairs of old and new paths, so
 * the same scripts serve all the cases.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findCodeReferences } from "./code-references.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("code that names a moved scene or file is found, and what only looks like it is not", async () => {
	const folder = await mkdtemp(join(tmpdir(), "korvale-code-"));
	onTestFinished(() => rm(folder, { recursive: true }));
	await mkdir(join(folder, "src/scripts"), { recursive: true });
	await writeFile(join(folder, "src/start-game.ts"), 'startGame(canvas, "example"); // "examples"');
	// The last two texts only look like `assets/art`: splitting there leaves "my-" before it in
	// one and "ist.png" after it in the other, and neither piece borders on a slash.
	await writeFile(
		join(folder, "src/scripts/ball.ts"),
		"load('scene/example.korvale'); new Texture(`scene/assets/art/wood.png?2`); load('my-assets/art/a.png', 'assets/artist.png');",
	);
	await writeFile(join(folder, "src/scripts/game.ts"), 'import "./enemies/wolf"; import "../start.js"; import "./enemies2/wolf";');
	const find = async (...moves: [string, string][]) =>
		(await findCodeReferences(folder, moves)).map(({ source, text, present }) => `"${source}" says "${text}", which is "${present}" now.`);
	// The import `../start.js` means `src/start.ts`, since endings are dropped for the comparison.
	// The text's own ending is put back afterwards.
	expect(await find(["src/scripts/enemies/wolf.ts", "src/scripts/dog.ts"], ["src/start.ts", "src/begin.ts"])).toEqual([
		'"src/scripts/game.ts" says "./enemies/wolf", which is "./dog" now.',
		'"src/scripts/game.ts" says "../start.js", which is "../begin.js" now.',
	]);
	expect(await find(["src/scripts/enemies", "src/foes"])).toEqual([
		'"src/scripts/game.ts" says "./enemies/wolf", which is "../foes/wolf" now.',
	]);
	expect(await find(["assets/example.scene", "assets/level1.scene"], ["assets/art", "assets/pictures"])).toEqual([
		'"src/scripts/ball.ts" says "scene/example.korvale", which is "scene/level1.korvale" now.',
		'"src/scripts/ball.ts" says "scene/assets/art/wood.png?2", which is "scene/assets/pictures/wood.png?2" now.',
		'"src/start-game.ts" says "example", which is "level1" now.',
	]);
	// A scene that only changes its folder keeps its exported name, so "example" stays right.
	expect(await find(["assets/example.scene", "assets/levels/example.scene"])).toEqual([]);
});
