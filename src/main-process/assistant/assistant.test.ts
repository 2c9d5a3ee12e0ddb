/*
 * Checks how the main process finds and starts agents and what it leaves in other folders: skills
 * in a project, a plug-in for one agent. Files are real but lie in a fresh temporary folder for
 * each test, and platform, home and environment are passed in where the functions take them. Much
 * of it is about ownership: what the user wrote must survive both installing and removing.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { AgentSession } from "../../tools/agents/agent.ts";
import { claude } from "../../tools/agents/claude.ts";
import { addAntigravityPlugin, createAntigravityHooks, removeAntigravityPlugin } from "./antigravity-plugin.ts";
import { getAgentEnvironment } from "./environment.ts";
import { getWindowsBatchCommandLine } from "./run.ts";
import { findExecutable, parseCommandLookupOutput } from "./search.ts";
import { installAssistantSkillsInProject } from "./skills.ts";

let folder: string;
beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "assistant-"));
});

/**
 * Takes a path relative to the temporary folder and creates its parents. Scripts that are to be
 * run need 0o755.
 */
function write(name: string, content = "x", mode = 0o644) {
	mkdirSync(join(folder, name, ".."), { recursive: true });
	writeFileSync(join(folder, name), content, { mode });
}

test.each([
	["win32", "C:\\a\\claude\r\nC:\\a\\claude.cmd\r\nD:\\b\\claude.exe\r\n", "D:\\b\\claude.exe"],
	["win32", "INFO: C:\\a\\claude.cmd\r\nC:\\a\\claude.cmd", "C:\\a\\claude.cmd"],
	["linux", "Welcome to /etc/motd\nclaude='~/.claude/local/claude --fast'\n", "/home/ada/.claude/local/claude"],
	["linux", "claude: not found", null],
])("on %s the look-up %j means %s", (platform, output, path) => {
	// The ".exe" wins although it is listed last, a line with text before its path doesn't count,
	// and an alias loses its arguments and has "~" replaced by the home folder.
	expect(parseCommandLookupOutput(output, platform, "claude", "/home/ada")).toBe(path);
});

test("an agent is found where it works, and a chosen one is never replaced", async () => {
	// Exists and may be executed, but fails when run, so the search has to go on to the next
	// place.
	write("home/.local/bin/claude", "#!/bin/sh\nexit 1", 0o755);
	write("home/.claude/local/claude", '#!/bin/sh\necho "2.1.283 (Claude Code)"', 0o755);
	const places = { platform: "linux", home: join(folder, "home"), env: {}, list: () => [] };
	const path = join(folder, "home/.claude/local/claude");
	expect(await findExecutable({ ...claude, command: "no-such-agent" }, null, places)).toEqual({
		path,
		source: "installation",
		version: "2.1.283",
	});
	// The chosen file is the failing one. The answer is null even though a working agent is
	// installed next to it.
	expect(await findExecutable(claude, join(folder, "home/.local/bin/claude"), places)).toBeNull();
});

test("marks of other agents stay here, the user's own settings don't", () => {
	const given = { DEBUG: "true", CLAUDECODE: "1", VSCODE_PID: "1", CODEX_SANDBOX: "1", CODEX_HOME: "/x", PATH: "/bin", TERM: "dumb" };
	// `CODEX_HOME` is a setting and stays, while `CODEX_SANDBOX` goes: the prefix alone doesn't
	// decide. The "dumb" terminal is replaced too.
	expect(getAgentEnvironment(given)).toEqual({ CODEX_HOME: "/x", PATH: "/bin", TERM: "xterm-256color", COLORTERM: "truecolor" });
	// With "/s", cmd strips the first and the last quote of the command, so the outer pair is
	// needed to keep the quotes around paths with spaces.
	expect(getWindowsBatchCommandLine("C:\\a b\\claude.cmd", ["--settings", "C:\\c d"])).toBe(
		'/d /s /c ""C:\\a b\\claude.cmd" "--settings" "C:\\c d""',
	);
});

test("skills in the project follow the editor, and never replace the user's", () => {
	write("plugin/skills/build/SKILL.md", "one");
	write("plugin/skills/play/SKILL.md", "one");
	write("project/.agents/skills/play/SKILL.md", "mine");
	const install = () => installAssistantSkillsInProject(join(folder, "plugin"), join(folder, "project"));
	expect(install()).toEqual({ build: "installed", play: "kept" });
	expect(install()).toEqual({ build: "up-to-date", play: "kept" });
	write("plugin/skills/build/SKILL.md", "two");
	expect(install()).toEqual({ build: "updated", play: "kept" });
	// A file that the editor didn't install makes the skill count as the user's from then on.
	write("project/.agents/skills/build/more.md");
	expect(install()).toEqual({ build: "kept", play: "kept" });
	expect(readFileSync(join(folder, "project/.agents/skills/play/SKILL.md"), "utf8")).toBe("mine");
});

test("the plug-in stays as long as a running editor needs it, and a foreign one is left alone", () => {
	const plugin = join(folder, "plugins/korvale");
	const session = { bridge: { command: "node", script: "index.js" }, plugin: null } as AgentSession;
	addAntigravityPlugin("one", session, plugin);
	addAntigravityPlugin("two", session, plugin);
	// No process has this number, so the entry doesn't keep the plug-in. The other two carry the
	// number of the test's own process, which is running.
	write("plugins/korvale/.sessions/dead", '{"pid":999999999}');
	removeAntigravityPlugin("one", plugin);
	// "two" still needs the folder. Once it goes too, only the dead entry is left and everything
	// is deleted.
	expect(existsSync(plugin)).toBe(true);
	removeAntigravityPlugin("two", plugin);
	expect(existsSync(plugin)).toBe(false);
	// The description in this file is what tells the editor's own plug-in from a foreign one.
	write("plugins/korvale/plugin.json", '{"description":"mine"}');
	expect(() => addAntigravityPlugin("one", session, plugin)).toThrow("that the editor didn't write");
	removeAntigravityPlugin("one", plugin);
	expect(readdirSync(plugin)).toEqual(["plugin.json"]);
	rmSync(folder, { recursive: true });
});

// The command for Windows has another form, which `sh` can't run.
test.runIf(process.platform !== "win32")("a hook lets the agent go on when the editor has gone", () => {
	const { korvale } = createAntigravityHooks("linux") as { korvale: Record<string, { command: string }[]> };
	// Nothing is expected to listen on this port, so curl fails and the part after "||" prints the
	// empty answer.
	const env = { ...process.env, KORVALE_EDITOR_HOOKS_URL: "http://127.0.0.1:9", KORVALE_EDITOR_HOOKS_TOKEN: "secret" };
	expect(execFileSync("sh", ["-c", korvale["Stop"]![0]!.command], { input: "{}", env, encoding: "utf8" }).trim()).toBe("{}");
});
