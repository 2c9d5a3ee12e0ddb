/*
 * Checks which way items take to the trash on macOS and Windows, without starting any of the
 * system's programs. The mocked Child takes the place of each process: it receives the arguments
 * that trashItems has put together, and its `result` carries an exit code that the test chooses.
 * HOME points to a fresh temporary folder for each test, so the disk of the temporary folder
 * counts as the home disk.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProcessReaper } from "../process-reaper.ts";
import { Child } from "./child.ts";
import { trashItems } from "./trash.ts";

vi.mock("./child.ts", () => ({ Child: vi.fn() }));

const reaper = {} as ProcessReaper; // the stand-in doesn't use it
const { HOME } = process.env;
let home: string;

/** What the system's programs were asked to move, and by which of their ways. */
let moved: [way: string, content: string][];

/**
 * Pretends to be a platform and starts a new record in `moved`. Only runs that end with code 0 are
 * recorded; a refused attempt leaves no entry.
 */
function answer(platform: NodeJS.Platform, getCode: (way: string) => number): void {
	vi.spyOn(process, "platform", "get").mockReturnValue(platform);
	moved = [];
	vi.mocked(Child).mockImplementation(function (this: Child, _reaper, _program, args) {
		const way = args.includes("JavaScript") ? "system" : "Finder";
		const code = getCode(way);
		if (code === 0) {
			// The path is the last argument of both scripts. It is read right now because a copy
			// in the home folder is deleted as soon as the run is over.
			moved.push([way, readFileSync(args.at(-1)!, "utf8")]);
		}
		return Object.assign(this, { result: Promise.resolve({ code, stdout: "", stderr: "no trash here" }) });
	});
}

beforeEach(() => {
	home = mkdtempSync(join(tmpdir(), "home-"));
	process.env.HOME = home;
});

afterEach(() => {
	vi.restoreAllMocks();
	process.env.HOME = HOME;
	rmSync(home, { recursive: true });
});

// Both items lie on the home disk, so only the kind of the item decides. Each call is awaited,
// which fixes the order in `moved`.
test("on macOS, a link goes to the trash itself: the Finder would take what it leads to", async () => {
	answer("darwin", () => 0);
	writeFileSync(join(home, "wood.png"), "wood");
	symlinkSync("wood.png", join(home, "link.png"));
	await trashItems([join(home, "link.png")], reaper)[0];
	await trashItems([join(home, "wood.png")], reaper)[0];
	expect(moved.map(([way]) => way)).toEqual(["system", "Finder"]);
});

const otherDisk = "/dev/shm";
/**
 * Needs two real disks, since the device numbers are compared. Elsewhere, the test below is
 * skipped.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev;

test.runIf(hasOtherDisk)("on macOS, what lies on a disk without a trash goes to that of the home folder", async () => {
	const folder = mkdtempSync(join(otherDisk, "network-"));
	const file = join(folder, "wood.png");
	try {
		writeFileSync(file, "wood");
		answer("darwin", () => 1);
		// Here the system's way fails, the file is copied to the home folder, and the Finder
		// refuses the copy as well. The original must survive that.
		await expect(trashItems([file], reaper)[0]).rejects.toThrow("no trash here");
		expect(existsSync(file)).toBe(true);
		answer("darwin", (way) => (way === "system" ? 1 : 0));
		await trashItems([file], reaper)[0];
		// Now the Finder accepts the copy. Only then is the original removed, and the temporary
		// folder in the home folder must be gone too.
		expect([moved, existsSync(file), readdirSync(home)]).toEqual([[["Finder", "wood"]], false, []]);
	} finally {
		rmSync(folder, { recursive: true });
	}
});

test("where a company restricts PowerShell, the reason is told", async () => {
	answer("win32", () => 3);
	await expect(trashItems(["C:/game/wood.png"], reaper)[0]).rejects.toThrow("the administrator of this computer restricts PowerShell");
});

test("on Windows, hundreds of files go with a few programs", async () => {
	const asked: string[][] = [];
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	vi.mocked(Child).mockImplementation(function (this: Child, _reaper, _program, _args, options) {
		asked.push(options!.env!.SHELL_TRASH_PATHS!.split("|"));
		return Object.assign(this, { result: Promise.resolve({ code: 0, stdout: "", stderr: "" }) });
	});
	const paths = Array.from({ length: 250 }, (_, index) => `C:/game/${index}.png`);
	await Promise.all(trashItems(paths, reaper));
	// 250 paths in groups of 100 give three programs, the last with 50. They are constructed
	// synchronously and in order, so the joined lists must equal the input.
	expect(asked.map(({ length }) => length)).toEqual([100, 100, 50]);
	expect(asked.flat()).toEqual(paths.map((path) => path.replaceAll("/", "\\")));
});
