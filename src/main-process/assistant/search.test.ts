/*
 * Checks how an agent's program is found and asked for its version, by running real shell scripts
 * rather than mocks. Each test writes its scripts into a fresh temporary folder that also serves
 * as HOME, and a stubbed SHELL takes the place of the user's shell. The search goes from the
 * shell's answer to the agent's candidate folders, and accepts a program by what it prints. The
 * last tests cover the running of a program and the environment handed to agents.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { claude } from "../../tools/agents/claude.ts";
import { readOutput } from "../read-output.ts";
import { getAgentEnvironment } from "./environment.ts";
import { findExecutable, parseCommandLookupOutput } from "./search.ts";

let folder: string;
beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "search-"));
	// Look-ups start there.
	vi.stubEnv("HOME", folder);
});
afterEach(() => {
	vi.unstubAllEnvs();
	rmSync(folder, { recursive: true, force: true });
});

/**
 * The mode is set separately because writeFileSync applies its own only to new files, and less the
 * umask.
 */
function write(name: string, script: string, mode = 0o755): string {
	const path = join(folder, name);
	mkdirSync(dirname(path), { recursive: true });
	writeFileSync(path, `#!/bin/sh\n${script}\n`);
	chmodSync(path, mode);
	return path;
}

const works = 'echo "2.1.283 (Claude Code)"';

// Without an extension a Windows path doesn't count, and an .exe wins over an earlier .cmd.
// Elsewhere the last line with a fitting path wins, so "claude runs soon" is passed over for the
// line before it.
test.each([
	["win32", "C:\\a\\claude\r\nC:\\a\\claude.cmd\r\nD:\\b\\claude.exe\r\n", "D:\\b\\claude.exe"],
	["win32", "INFO: C:\\a\\claude.exe\r\nC:\\a\\claude.CMD", "C:\\a\\claude.CMD"],
	["win32", "C:\\a\\claude", null],
	["linux", "Welcome to /etc/motd\nalias claude='~/.claude/local/claude --fast'\n", "/home/ada/.claude/local/claude"],
	["linux", "/usr/bin/claude\nclaude runs soon\n", "/usr/bin/claude"],
	["linux", "claude: not found", null],
])("on %s the look-up %j means %s", (platform, output, path) => {
	expect(parseCommandLookupOutput(output, platform, "claude", "/home/ada")).toBe(path);
});

/** As the user's terminal: it greets, and finds what the application doesn't. */
const useShell = (script: string) => vi.stubEnv("SHELL", write("shell", `echo "Welcome to /opt/claude-news"\n${script}`));

// The greeting of the shell holds a path with "claude" in it, so these cases also fail if the
// output is read from its beginning.
test.each<[string, () => unknown, { source: string; path: string } | null]>([
	["on the search path", () => useShell(`echo "${write("a/claude", works)}"`), { source: "path", path: "a/claude" }],
	[
		"behind an alias",
		() => useShell(`echo "claude: aliased to '${write("b/claude", works)} --fast'"`),
		{ source: "path", path: "b/claude" },
	],
	["in the user's own programs", () => write(".local/bin/claude", works), { source: "installation", path: ".local/bin/claude" }],
	[
		"behind what doesn't work",
		() => {
			// It runs, but its bare number isn't accepted as this agent's version.
			useShell(`echo "${write("other/claude", 'echo "2.1.283"')}"`);
			mkdirSync(join(folder, ".local/bin"), { recursive: true });
			// Three candidates fail in different ways: a link to nothing, a good answer with exit
			// code 1, and a file without the right to execute.
			symlinkSync(join(folder, "gone"), join(folder, ".local/bin/claude"));
			write(".claude/local/claude", `${works}; exit 1`);
			write(".npm-global/bin/claude", works, 0o644);
			write(".bun/bin/claude", works);
		},
		{ source: "installation", path: ".bun/bin/claude" },
	],
	["nowhere", () => symlinkSync(join(folder, ".local"), join(folder, ".local")), null],
])("an agent is found %s", async (_, prepare, found) => {
	// Keeps an agent installed on this machine out of the result. It comes before prepare, which
	// may put another shell in its place.
	useShell("exit 1");
	prepare();
	const environment = { platform: "linux", home: folder, env: {}, list: () => [] };
	expect(await findExecutable(claude, null, {}, environment)).toEqual(
		found && { ...found, path: join(folder, found.path), version: "2.1.283" },
	);
});

test("a program that the user has chosen is never replaced", async () => {
	write(".local/bin/claude", works);
	const chosen = write("chosen", "exit 1");
	const environment = { platform: "linux", home: folder, env: {}, list: () => [] };
	expect(await findExecutable(claude, chosen, {}, environment)).toBeNull();
	write("chosen", works);
	expect(await findExecutable(claude, chosen, {}, environment)).toEqual({ path: chosen, source: "custom", version: "2.1.283" });
});

/** What nobody has asked for its end yet doesn't run any more. */
function isRunning(id: number): boolean {
	try {
		// A killed process keeps its entry in state Z until its parent collects it.
		return !/^State:\s+Z/m.test(readFileSync(`/proc/${id}/status`, "utf8"));
	} catch {
		return false;
	}
}

test("a silent program ends with all that it has started: at its limit, or when nobody wants to know any more", async () => {
	const started = join(folder, "started");
	// Writes the ids of the script and of its sleep. The renaming makes the file appear complete,
	// so the test can't read half of it.
	const silent = write("silent", `sleep 1000 & echo $$ $! > ${started}.part; mv ${started}.part ${started}; wait`);
	const watched: number[] = [];
	const watch = (id: number) => {
		watched.push(id);
		return () => void watched.pop();
	};
	const stop = new AbortController();
	// Both rounds share one signal, so the round that aborts it has to be the last.
	for (const [timeout, end] of [
		[3000, () => {}],
		[60_000, () => stop.abort()],
	] as const) {
		rmSync(started, { force: true });
		const output = readOutput(silent, [], { timeout, signal: stop.signal, watch });
		await vi.waitFor(() => expect(existsSync(started)).toBe(true), 10_000);
		const ids = readFileSync(started, "utf8").split(" ").map(Number);
		expect(watched).toEqual([ids[0]]);
		end();
		expect(await output).toBeNull();
		await vi.waitFor(() => expect(ids.filter(isRunning)).toEqual([]), 10_000);
		expect(watched).toEqual([]);
	}
});

test("what a shell leaves running holds nobody up, and it runs in the user's home with a terminal of its own", async () => {
	// The sleep holds the output open for 3 seconds, so waiting for its end would break the limit
	// of 2500 ms. The session's id equals the script's own only if the script leads that session.
	const program = write("program", `sleep 3 & pwd; ps -o sid= -p $$; echo $$`);
	const before = Date.now();
	const [cwd, session, own] = (await readOutput(program, [], { timeout: 60_000 }))!.trim().split(/\s+/);
	expect(Date.now() - before).toBeLessThan(2500);
	expect([cwd, session]).toEqual([folder, own]);
});

test("marks of other agents stay here, the user's own settings don't", () => {
	const given = { DEBUG: "true", CLAUDECODE: "1", VSCODE_PID: "1", CODEX_SANDBOX: "1", CODEX_HOME: "/x", PATH: "/bin", TERM: "dumb" };
	expect(getAgentEnvironment(given)).toEqual({ CODEX_HOME: "/x", PATH: "/bin", TERM: "xterm-256color", COLORTERM: "truecolor" });
});
