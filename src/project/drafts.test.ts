/*
 * Checks that replacing a file survives an end of the application at any change to the disk, and
 * that cleaning up removes only abandoned drafts. The file shell counts changes and can stop at a
 * chosen one, which imitates the end.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { project, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { finishReplacements, getDraftPath, removeDrafts } from "./drafts.ts";
import { replaceOthers } from "./replace-others.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

startWithSceneFolder();

const inAssets = (name: string) => join(project(), "assets", name);

test("whenever the application ends while a file is replaced, the next opening finds one version, and nothing else is left", async () => {
	// Ends at change 1, then 2, and so on, until a replacement gets through uninterrupted. So the
	// number of changes needn't be known here.
	for (let end = 1, isInterrupted = true; isInterrupted; end++) {
		writeFileSync(inAssets("wood.material"), "old");
		shell.changes = 0;
		shell.endsAtChange = end;
		const done = replaceOthers(inAssets("wood.material"), "new").then(() => false);
		// An interrupted replacement may never settle, so the shell's own signal has to end the
		// wait.
		isInterrupted = await Promise.race([done, shell.ended().then(() => true)]);
		shell.goOn();
		await finishReplacements(project());
		await removeDrafts(project(), 0);
		expect(["old", "new"], `ended at change ${end}`).toContain(readFileSync(inAssets("wood.material"), "utf8"));
		expect(readdirSync(inAssets("")), `ended at change ${end}`).toEqual(["main.scene", "wood.material"]);
	}
	expect(readFileSync(inAssets("wood.material"), "utf8")).toBe("new");
});

test("drafts that are still being written stay, and so do hidden files of other programs", async () => {
	writeFileSync(inAssets(".recovery.tmp"), "a painting");
	const [left, growing] = [getDraftPath(inAssets("left")), getDraftPath(inAssets("growing"))];
	for (const draft of [left, growing]) {
		mkdirSync(draft);
		writeFileSync(join(draft, "first.png"), "");
	}
	const removal = removeDrafts(project(), 300);
	// Writing every 10 ms, far more often than the 300 ms given to the removal, shows that this
	// draft is in use.
	const writing = setInterval(() => writeFileSync(join(growing, "second.png"), String(performance.now())), 10);
	await removal;
	clearInterval(writing);
	expect(readdirSync(inAssets("")).map((name) => join(inAssets(""), name))).toEqual(
		[inAssets(".recovery.tmp"), growing, inAssets("main.scene")].sort(),
	);
});
