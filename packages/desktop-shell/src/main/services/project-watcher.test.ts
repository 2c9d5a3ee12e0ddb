import { type FSWatcher, mkdirSync, mkdtempSync, renameSync, rmSync, watch, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { WatchOptions } from "../../messages.ts";
import { watchInProject } from "./project-watcher.ts";

vi.mock("node:fs", async (getOriginal) => {
	const original = await getOriginal<typeof import("node:fs")>();
	return { ...original, watch: vi.fn(original.watch) };
});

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

test("when Windows doesn't say what has changed, since it was too much, everything is looked at", async () => {
	const { project, events, follow } = makeProject();
	vi.mocked(watch).mockReturnValueOnce({ on() {}, close() {} } as unknown as FSWatcher);
	await follow("assets", { recursive: true, settle: 10 });
	await follow("assets/wood", { entriesOnly: true });
	writeFileSync(join(project, "assets/wood/ash.png"), "");
	rmSync(join(project, "assets/wood/oak.png"));
	mkdirSync(join(project, "assets/stone"));
	writeFileSync(join(project, "assets/stone/slate.png"), "");
	const listener = vi.mocked(watch).mock.lastCall!.at(-1) as (event: string, name: string | null) => void;
	listener("change", null);
	const expected = ["add assets/stone/slate.png", "add assets/wood/ash.png", "addDir assets/stone", "change assets/wood"];
	await expect.poll(() => [...new Set(events)].sort()).toEqual([...expected, "unlink assets/wood/oak.png"]);
	expect(events).toHaveLength(5);
});

test("who only asks for the entries of a folder hears of no others", async () => {
	const { project, events, follow } = makeProject();
	await follow("assets/wood", { entriesOnly: true });
	writeFileSync(join(project, "assets/stone.png"), "");
	writeFileSync(join(project, "assets/wood/ash.png"), "");
	await expect.poll(() => events).toContain("change assets/wood/ash.png");
	expect(new Set(events)).toEqual(new Set(["change assets/wood/ash.png"]));
});
