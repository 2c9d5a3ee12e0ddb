import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { WatchOptions } from "../../messages.ts";
import { watchInProject } from "./project-watcher.ts";

function makeProject() {
	const project = mkdtempSync(join(tmpdir(), "watched-"));
	onTestFinished(() => rmSync(project, { recursive: true }));
	mkdirSync(join(project, "assets/wood"), { recursive: true });
	writeFileSync(join(project, "assets/wood/oak.png"), "");
	const events: string[] = [];
	const follow = async (name: string, options: WatchOptions, isIgnored = (_path: string) => false) => {
		const onEvent = (kind: string, path: string) => void events.push(`${kind} ${path.slice(project.length + 1)}`);
		const watcher = await watchInProject(project, join(project, name), options, isIgnored, onEvent, (error) => {
			throw error;
		});
		onTestFinished(() => watcher.close());
	};
	return { project, events, follow };
}

test("one watcher of the whole project tells of a renamed folder, with all in it, and of files that change", async () => {
	const { project, events, follow } = makeProject();
	await follow("assets", { recursive: true, settle: 10 }, (path) => path.endsWith(".tmp"));
	writeFileSync(join(project, "assets/wood/oak.png"), "new");
	writeFileSync(join(project, "assets/wood/oak.tmp"), "");
	writeFileSync(join(project, "notes.txt"), "");
	await expect.poll(() => events).toEqual(["change assets/wood/oak.png"]);
	renameSync(join(project, "assets/wood"), join(project, "assets/trees"));
	await expect
		.poll(() => events.slice(1).sort())
		.toEqual(["add assets/trees/oak.png", "addDir assets/trees", "unlink assets/wood/oak.png", "unlinkDir assets/wood"]);
});

test("who only asks for the entries of a folder hears of no others", async () => {
	const { project, events, follow } = makeProject();
	await follow("assets/wood", { entriesOnly: true });
	writeFileSync(join(project, "assets/stone.png"), "");
	writeFileSync(join(project, "assets/wood/ash.png"), "");
	await expect.poll(() => events).toContain("change assets/wood/ash.png");
	expect(new Set(events)).toEqual(new Set(["change assets/wood/ash.png"]));
});
