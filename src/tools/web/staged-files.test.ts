/*
 * Brings staged files into a target folder on the real disk and compares what is there afterwards.
 * An import goes through `prepareMove`, the removal of the paths it returns, `move` and at last
 * `clear`, which tidies up after a success and has to take back what was begun after a failure.
 * Some tests replace functions of the shared `fs` object, so that single steps fail.
 */
import {
	existsSync,
	promises as fs,
	mkdirSync,
	mkdtempSync,
	readdirSync,
	readFileSync,
	realpathSync,
	symlinkSync,
	writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { clear, move, prepareMove } from "./staged-files.ts";
import type { Staging } from "./tasks.ts";

/**
 * Lets every path through; the last test has a check that throws for paths outside the root.
 */
const anywhere = async (path: string) => path;

function write(folder: string, files: Record<string, string>): void {
	for (const [name, text] of Object.entries(files)) {
		mkdirSync(dirname(join(folder, name)), { recursive: true });
		writeFileSync(join(folder, name), text);
	}
}

/**
 * Only files count, so an empty folder left behind doesn't show here; some tests list the root for
 * that.
 */
const read = (folder: string) =>
	Object.fromEntries(
		readdirSync(folder, { recursive: true, withFileTypes: true })
			.filter((entry) => entry.isFile())
			.map((entry) => join(entry.parentPath, entry.name))
			.map((path) => [path.slice(folder.length + 1), readFileSync(path, "utf8")]),
	);

/**
 * Between them, the two have files that change, one that stays equal, one that only the user has
 * and one that only the import brings.
 */
const previous = { "a.jpg": "1k", "same.jpg": "same", "Wall.material": "edited by the user", "own.txt": "the user's" };
const next = { "a.jpg": "4k", "same.jpg": "same", "Wall.material": "new", "textures/b.jpg": "4k" };

function stage(): Staging & { root: string } {
	const root = mkdtempSync(join(tmpdir(), "staged-"));
	// Side by side under a fresh root, so that listing the root shows whether the staging folder
	// is gone.
	const folders = { staging: join(root, ".wall-1"), target: join(root, "wall") };
	write(folders.target, previous);
	write(join(folders.staging, "files"), next);
	return { ...folders, root };
}

/** The steps of an import's end. What is replaced goes to the trash in between. */
async function bring(folders: Staging): Promise<void> {
	for (const path of await prepareMove(folders, anywhere)) {
		await fs.rm(path);
	}
	await move(folders, anywhere);
}

afterEach(() => vi.restoreAllMocks());

test("on Windows, files wait until a virus scanner has read them", async () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	const { rename, rm } = fs;
	const held = new Set<unknown>();
	const holdOnce = (path: unknown) => {
		// Each path fails once with EPERM and then works, so only code that tries again gets
		// through. Renames are held by their target.
		if (!held.has(path)) {
			held.add(path);
			throw Object.assign(new Error("EPERM"), { code: "EPERM" });
		}
	};
	vi.spyOn(fs, "rename").mockImplementation(async (from, to) => {
		holdOnce(to);
		await rename(from, to);
	});
	vi.spyOn(fs, "rm").mockImplementation(async (path, options) => {
		holdOnce(path);
		await rm(path, options);
	});
	const folders = stage();
	await prepareMove(folders, anywhere);
	await move(folders, anywhere);
	await clear(folders, anywhere);
	expect(read(folders.target)).toEqual({ ...previous, ...next });
});

test("new files join those of an earlier import, and nothing else stays", async () => {
	const folders = stage();
	await bring(folders);
	await clear(folders, anywhere);
	expect(read(folders.target)).toEqual({ ...previous, ...next });
	expect(readdirSync(folders.root)).toEqual(["wall"]);
});

test("a first import arrives as a whole folder", async () => {
	const folders = stage();
	await fs.rm(folders.target, { recursive: true });
	await bring(folders);
	await clear(folders, anywhere);
	expect(read(folders.root)).toEqual(Object.fromEntries(Object.entries(next).map(([name, text]) => [`wall/${name}`, text])));
});

test("a first import that comes to nothing leaves no folder", async () => {
	const folders = stage();
	await fs.rm(folders.target, { recursive: true });
	await clear(folders, anywhere);
	expect(existsSync(folders.root)).toBe(false);
});

const steps = ["rename", "link", "mkdir", "unlink", "writeFile", "rm"] as const;

test("wherever it ends, by a failure or for good, the folder is what it was", async () => {
	// `last` is the index of the one call that fails. With 10 calls, rounds 0 to 9 each break one;
	// in round 10 none fails, `count` ends at 10 and so does the loop.
	for (let last = 0, isDone = false; !isDone; last++) {
		const folders = stage();
		let count = 0;
		const spies = steps.map((name) => {
			const original = fs[name] as (...args: unknown[]) => Promise<unknown>;
			return vi.spyOn(fs, name).mockImplementation((async (...args: unknown[]) => {
				if (count++ === last) {
					throw Object.assign(new Error("no space left"), { code: "ENOSPC" });
				}
				return original.apply(fs, args);
			}) as never);
		});
		// If `bring` succeeds in spite of the failed call, `count` is above `last`, and the rounds
		// go on.
		isDone = await bring(folders).then(
			() => count <= last,
			() => false,
		);
		// The disk must work again before `clear`, and the next round has to wrap the real
		// functions.
		for (const spy of spies) {
			spy.mockRestore();
		}
		if (!isDone) {
			await clear(folders, anywhere);
			// A disk that knows no second names for files gets copies, and the import goes on.
			expect([previous, { ...previous, ...next }], `step ${last}`).toContainEqual(read(folders.target));
			expect(readdirSync(folders.root)).toEqual(["wall"]);
		}
	}
});

test("what somebody has written since then stays", async () => {
	const folders = stage();
	await prepareMove(folders, anywhere);
	// Puts one file in place by hand, as if the move had ended in the middle. It then grows from 2
	// bytes to 7, and the earlier "1k" must not come back over it.
	await fs.rename(join(folders.staging, "files/a.jpg"), join(folders.target, "a.jpg"));
	writeFileSync(join(folders.target, "a.jpg"), "painted");
	await clear(folders, anywhere);
	expect(read(folders.target)).toEqual({ ...previous, "a.jpg": "painted" });
});

test("a stranger's journal leads nowhere", async () => {
	const folders = stage();
	const refuse = async (path: string) => {
		// The parent is resolved, as the file itself may not exist and a link on the way shows
		// only then. The slashes keep out a folder whose name merely begins like that of the root.
		if (!`${realpathSync(dirname(path))}/`.startsWith(`${folders.root}/`)) {
			throw new Error("outside");
		}
		return path;
	};
	symlinkSync(tmpdir(), join(folders.target, "link"));
	for (const name of ["../../x", "link/x"]) {
		writeFileSync(join(folders.staging, "journal.json"), JSON.stringify({ [name]: { size: 1, modified: 1, isReplaced: false } }));
		await expect(clear(folders, refuse)).rejects.toThrow("outside");
	}
	const home = mkdtempSync(join(tmpdir(), "home-"));
	write(home, { "letter.txt": "the user's" });
	// Here the folder leads away and not the name: `former/letter.txt` resolves to a place in
	// `home`, outside the root.
	symlinkSync(home, join(folders.staging, "former"));
	writeFileSync(join(folders.staging, "journal.json"), JSON.stringify({ "letter.txt": { size: 1, modified: 1, isReplaced: true } }));
	await expect(clear(folders, refuse)).rejects.toThrow("outside");
	expect(read(home)).toEqual({ "letter.txt": "the user's" });
});
