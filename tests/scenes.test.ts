import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import type { TestWindow } from "./support/window.ts";

/** Every file of the open scene but its picture, a character for each byte. */
function readScene(editor: TestWindow): Record<string, string> {
	const folder = join(editor.projectFolder, "assets/main.scene");
	const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
	const names = files.map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1)).sort();
	return Object.fromEntries(
		names.filter((name) => name !== "preview.png").map((name) => [name, readFileSync(join(folder, name), "latin1")]),
	);
}

const compare = (before: Record<string, string>, after: Record<string, string>) =>
	[...new Set([...Object.keys(before), ...Object.keys(after)])].filter((name) => before[name] !== after[name]).sort();

test("a scene is saved and comes back as it was", async () => {
	const first = await openFixture("every-kind");
	await first.sees("Scene loaded and editor is ready.");
	await first.save();
	const saved = readScene(first);

	const editor = await first.reopen();
	await editor.sees("Scene loaded and editor is ready.");
	await editor.save();
	expect(compare(saved, readScene(editor))).toEqual([]);
});
