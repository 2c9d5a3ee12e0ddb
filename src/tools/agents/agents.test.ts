import { expect, test } from "vitest";
import { tools } from "../../mcp/descriptions/index.ts";
import { type AgentSession, compareVersions, type HookInput, type WorkState } from "./agent.ts";
import { allowedTools, askingTools } from "./allowed-tools.ts";
import { antigravity } from "./antigravity.ts";
import { claude } from "./claude.ts";
import { codex, toTomlString } from "./codex.ts";
import { afterInput, getAgent } from "./index.ts";

const session: AgentSession = {
	resume: false,
	version: "2.1.283",
	bridge: { command: "/usr/bin/node", script: "/editor/mcp/index.js" },
	server: { url: "http://127.0.0.1:1", token: "secret" },
	hooks: { url: "http://127.0.0.1:2", token: "hooked" },
	folder: "/tmp/own",
	plugin: "/editor/plugin",
};

test("each tool either runs at once or asks the user", () => {
	expect([...allowedTools, ...askingTools].sort()).toEqual(["get_instructions", ...Object.keys(tools)].sort());
});

test.each([
	["2.1.101", "2.1.101.0", 0],
	["0.158.0", "0.99.9", 1],
	["1.0.0-rc1", "1.0.0", 0],
	["2.1.9", "2.1.10", -1],
])("%s against %s", (a, b, expected) => expect(Math.sign(compareVersions(a, b))).toBe(expected));

test("an older Claude Code gets no option that it doesn't know", () => {
	const { args, files } = claude.getLaunch({ ...session, resume: true });
	expect(args).toEqual([
		"--mcp-config",
		"/tmp/own/mcp.json",
		"--settings",
		"/tmp/own/settings.json",
		"--plugin-dir",
		"/editor/plugin",
		"--continue",
	]);
	expect(JSON.stringify(args)).not.toMatch(/secret|hooked/);
	expect(files!["settings.json"]).toMatchObject({
		hooks: { Stop: [{ hooks: [{ url: "http://127.0.0.1:2/Stop", headers: { "x-korvale-editor-token": "hooked" } }] }] },
	});
	expect(claude.getHookEvents!("2.1.100")).toEqual([]);
	const older = claude.getLaunch({ ...session, version: "2.1.100", hooks: null });
	expect(older.args).toHaveLength(4);
	expect(Object.keys(older.files!["settings.json"] as object)).toEqual(["permissions"]);
});

test("Codex is given everything without a secret in its arguments", () => {
	const { args, env } = codex.getLaunch({ ...session, resume: true, version: "0.158.0" });
	expect(args.slice(0, 4)).toEqual(["resume", "--last", "--no-daemon", "-c"]);
	expect(args.join(" ")).not.toMatch(/secret|127\.0\.0\.1|"/);
	expect(args.join(" ").match(/approval_mode = 'approve'/g)).toHaveLength(66);
	expect(env).toMatchObject({ KORVALE_EDITOR_MCP_TOKEN: "secret" });
	expect(codex.getLaunch({ ...session, version: "0.157.9" }).args).toHaveLength(6);
	expect([String.raw`C:\a b`, "it's"].map(toTomlString)).toEqual([String.raw`'C:\a b'`, `"it's"`]);
});

/** From idle, working and waiting. */
test.each<[string, HookInput, [WorkState, WorkState, WorkState]]>([
	["UserPromptSubmit", {}, ["working", "working", "working"]],
	["PermissionRequest", {}, ["idle", "waiting", "waiting"]],
	["Notification", { notification_type: "idle_prompt" }, ["idle", "idle", "idle"]],
	["Notification", { notification_type: "permission_prompt" }, ["idle", "waiting", "waiting"]],
	["Notification", {}, ["idle", "working", "waiting"]],
	["PostToolUse", {}, ["idle", "working", "working"]],
	["Stop", {}, ["idle", "idle", "idle"]],
	["SomethingNew", {}, ["idle", "working", "waiting"]],
])("%s %j", (event, input, expected) => {
	expect((["idle", "working", "waiting"] as const).map((state) => claude.afterHook!(state, event, input))).toEqual(expected);
});

test.each<[string, WorkState | null]>([
	["⠋ Working", "working"],
	["Waiting for tests", "working"],
	["[ ! ] Action Required", "waiting"],
	["Ready", "idle"],
	["", "idle"],
	["working", null],
])("the title %j tells %s", (title, state) => expect(codex.readTitle!(title)).toBe(state));

test("questions and keys", () => {
	const asked = ["Run this command?", "a\n  > 1. Yes, allow once", "Yes, allow once", "Run this command"];
	expect(asked.map((text) => antigravity.isQuestion!(text))).toEqual([true, true, false, false]);
	expect(["\x1b", "\x03", "\x1b[A", "a"].map((key) => afterInput("working", key))).toEqual(["idle", "idle", "working", "working"]);
});

test("programs are told by what they say", () => {
	expect(claude.parseVersion("2.1.283 (Claude Code)")).toBe("2.1.283");
	expect(claude.parseVersion("2.1.283")).toBeNull();
	expect(codex.parseVersion("codex-cli 0.158.0")).toBe("0.158.0");
	expect(antigravity.parseVersion("hello\n1.2.12\n")).toBe("1.2.12");
	expect(antigravity.parseVersion("version 1.2.12 is there")).toBeNull();
	expect(getAgent("gemini")).toBe(claude);
	const list = () => ["2.1.9", "notes", "2.1.10"];
	const found = claude.getCandidates({ platform: "darwin", home: "/home", env: {}, list }).filter(({ source }) => source === "desktop-app");
	expect(found.map(({ path }) => path.split("/")[6])).toEqual(["2.1.10", "2.1.10", "2.1.9", "2.1.9"]);
});
