import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findCommand, findGit } from "./find-program.ts";

test("git is found where programs with windows install it, too, in their newest version", () => {
	const folder = mkdtempSync(join(tmpdir(), "programs-"));
	const install = (name: string) => {
		const path = join(folder, name, "cmd/git.exe");
		mkdirSync(dirname(path), { recursive: true });
		writeFileSync(path, "");
		return path;
	};
	const find = () => findGit({ LOCALAPPDATA: join(folder, "local"), ProgramFiles: join(folder, "programs") }, "win32");
	expect([find(), findGit({}, "win32")]).toEqual([undefined, undefined]);
	install("local/GitHubDesktop/app-3.9.1/resources/app/git");
	const newest = install("local/GitHubDesktop/app-3.10.0/resources/app/git");
	expect(find()).toBe(newest);
	const own = install("programs/Git");
	expect(find()).toBe(own);
	rmSync(folder, { recursive: true });
});

test("on a Mac without Apple's developer tools, what lies in git's place isn't run", () => {
	const env = { PATH: "/usr/bin" };
	expect(findCommand("git", env).path).toBe("/usr/bin/git");
	vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
	onTestFinished(() => void vi.restoreAllMocks());
	expect(findCommand("git", env)).toEqual({ path: undefined, env });
	expect(findCommand("env", env).path).toBe("/usr/bin/env");
});
