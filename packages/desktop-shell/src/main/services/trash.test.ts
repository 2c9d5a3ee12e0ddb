import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ProcessReaper } from "../process-reaper.ts";
import { Child } from "./child.ts";
import { trashItem } from "./trash.ts";

vi.mock("./child.ts", () => ({ Child: vi.fn() }));

const reaper = {} as ProcessReaper; // the stand-in doesn't use it
const { HOME } = process.env;
let home: string;

/** What the system's programs were asked to move, and by which of their ways. */
let moved: [way: string, content: string][];

function answer(platform: NodeJS.Platform, getCode: (way: string) => number): void {
	vi.spyOn(process, "platform", "get").mockReturnValue(platform);
	moved = [];
	vi.mocked(Child).mockImplementation((_reaper, _program, args) => {
		const way = args.includes("JavaScript") ? "system" : "Finder";
		const code = getCode(way);
		if (code === 0) {
			moved.push([way, readFileSync(args.at(-1)!, "utf8")]);
		}
		return { result: Promise.resolve({ code, stdout: "", stderr: "no trash here" }) } as unknown as Child; // all that is used of it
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

test("on macOS, a link goes to the trash itself: the Finder would take what it leads to", async () => {
	answer("darwin", () => 0);
	writeFileSync(join(home, "wood.png"), "wood");
	symlinkSync("wood.png", join(home, "link.png"));
	await trashItem(join(home, "link.png"), reaper);
	await trashItem(join(home, "wood.png"), reaper);
	expect(moved.map(([way]) => way)).toEqual(["system", "Finder"]);
});

const otherDisk = "/dev/shm";
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev;

test.runIf(hasOtherDisk)("on macOS, what lies on a disk without a trash goes to that of the home folder", async () => {
	const folder = mkdtempSync(join(otherDisk, "network-"));
	const file = join(folder, "wood.png");
	try {
		writeFileSync(file, "wood");
		answer("darwin", () => 1);
		await expect(trashItem(file, reaper)).rejects.toThrow("no trash here");
		expect(existsSync(file)).toBe(true);
		answer("darwin", (way) => (way === "system" ? 1 : 0));
		await trashItem(file, reaper);
		expect([moved, existsSync(file), readdirSync(home)]).toEqual([[["Finder", "wood"]], false, []]);
	} finally {
		rmSync(folder, { recursive: true });
	}
});

test("where a company restricts PowerShell, the reason is told", async () => {
	answer("win32", () => 3);
	await expect(trashItem("C:/game/wood.png", reaper)).rejects.toThrow("the administrator of this computer restricts PowerShell");
});
