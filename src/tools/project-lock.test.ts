/*
 * Checks that work under the same lock name in one folder never overlaps, that a waiting caller is
 * told, and that a failure frees the lock. The shell is replaced by a test version, and the
 * folders and links are real.
 */
import { mkdir, mkdtemp, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { clean } from "../../tests/support/file-shell.ts";
import { withProjectLock } from "./project-lock.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const folder = await mkdtemp(join(tmpdir(), "lock-"));
afterAll(() => clean(folder));

test("one waits for the other, though it knows the project by a link", async () => {
	await mkdir(join(folder, "game"));
	await symlink(join(folder, "game"), join(folder, "link"));
	const events: string[] = [];
	const work = (name: string) => async () => {
		events.push(`${name} begins`);
		// The pause gives the other call time to begin in between if the lock didn't hold it back.
		await new Promise((resolve) => setTimeout(resolve, 20));
		events.push(`${name} ends`);
	};
	await Promise.all([
		withProjectLock(join(folder, "game"), "build", work("first")),
		withProjectLock(join(folder, "link"), "build", work("second")),
	]);
	expect(events).toHaveLength(4);
	// Either call may get the lock first, so the test only asks that whoever begins also ends
	// before the other begins.
	expect(events[1]).toBe(events[0]!.replace("begins", "ends"));
});

test("who has to wait hears so before", async () => {
	const events: string[] = [];
	const work = (name: string) => async () => void events.push(name);
	const build = (name: string) => withProjectLock(folder, "build", work(name), () => events.push(`${name} waits`));
	await build("first");
	let second: Promise<void> | undefined;
	await withProjectLock(folder, "build", async () => {
		// Kept, but not awaited in here: it needs the lock that this work holds, so both would
		// wait forever.
		second = build("second");
		await vi.waitFor(() => expect(events).toEqual(["first", "second waits"]));
	});
	await second;
	expect(events).toEqual(["first", "second waits", "second"]);
});

test("a failure reaches the caller, and lets the next one begin", async () => {
	const failing = withProjectLock(folder, "build", () => Promise.reject(new Error("no space left")));
	await expect(failing).rejects.toThrow("no space left");
	expect(await withProjectLock(folder, "build", async () => "done")).toBe("done");
});
