/*
 * Pins down how the descriptions of the agents turn a session into arguments, environment and
 * files, how they read versions, events, titles and questions, and where they look for programs.
 * No agent is started: the tests hand in plain values, many of them spread from the shared
 * `session`, and compare what comes back. Command lines and settings are written out here by hand,
 * so a deliberate change to an agent's launch has to be repeated in its test. Tables that start
 * from several states go through `states`, whose order gives the three places of an expectation
 * their meaning.
 */
import { parse } from "smol-toml";
import { expect, test } from "vitest";
import { tools } from "../../mcp/descriptions/index.ts";
import { type AgentSession, compareVersions, type HookInput, type HookNotification, type WorkState } from "./agent.ts";
import { allowedTools, askingTools } from "./allowed-tools.ts";
import { antigravity } from "./antigravity.ts";
import { claude } from "./claude.ts";
import { codex, toTomlString } from "./codex.ts";
import { afterInput, agents, getAgent } from "./index.ts";

/**
 * The test for secrets searches for "secret", "hooked" and the address below. Whoever changes them
 * here must change its pattern too, or it would search for text that can't occur. The version
 * suits Claude Code; tests of Codex put in their own.
 */
const session: AgentSession = {
	platform: "linux",
	resume: false,
	version: "2.1.283",
	bridge: { command: "/usr/bin/node", script: "/editor/mcp/index.js" },
	server: { url: "http://127.0.0.1:1", token: "secret" },
	hooks: { url: "http://127.0.0.1:2", token: "hooked" },
	folder: "/tmp/own",
	plugin: "/editor/plugin",
};

/**
 * The order is that of the triples in the table for Claude Code: from idle, from working, from
 * waiting.
 */
const states = ["idle", "working", "waiting"] as const;

/** Tools that run without asking the user, by the reason. Add new ones here. */
const unasked = {
	"only reads": `
		get_scene_hierarchy list_scenes get_active_scene get_scene_settings get_node get_selected_nodes get_mesh_bounding_info
		get_camera_post_processes list_materials list_material_types list_assets get_asset_preview list_particle_assets
		list_sound_assets list_animation_groups get_instructions search_marketplace list_scripts read_script list_attached_scripts
		get_editor_api list_agent_scripts get_screenshot inspect_play_scene get_console_logs`,
	"changes what the user sees": `
		set_scene_settings set_node_transform set_node_properties set_node_parent rename_node select_node focus_node
		create_primitive_mesh create_instance clone_mesh set_mesh_material set_mesh_visibility set_mesh_physics
		create_decal update_decal create_light set_light_shadows remove_light_shadows create_clustered_light_container
		add_light_to_clustered_container remove_light_from_clustered_container create_camera set_active_camera
		set_camera_post_process create_material set_material_properties assign_texture_to_material set_environment_texture
		instantiate_mesh_asset import_asset reload_asset instantiate_particle_system create_sound set_sound_properties
		create_animation play_animation_group stop_animation_group open_marketplace stop_scene simulate_input`,
	"asks by itself": "save_scene",
};

test("each tool either asks the user or has a reason to run at once", () => {
	// Without `trim`, the line break at the start of a list would yield an empty name.
	const names = Object.values(unasked).flatMap((list) => list.trim().split(/\s+/));
	// `toSorted` leaves the imported list as it is, since later tests read it too. A name that
	// stands under two reasons fails here, because the arrays then differ in length.
	expect(allowedTools.toSorted()).toEqual(names.sort());
	// Together both lists must give exactly the described tools. One that is in neither is missing
	// on the left, and one that is in both stands there twice. "get_instructions" is added by hand
	// because the descriptions don't contain it.
	expect([...allowedTools, ...askingTools].sort()).toEqual(["get_instructions", ...Object.keys(tools)].sort());
});

// Only the sign counts, as the function returns the plain difference: 158 - 99 = 59 becomes 1.
// Missing parts and parts that don't start with a digit count as 0, so "1.0.0-rc1" is read as 1,
// 0, 0, 0 and equals "1.0.0".
test.each([
	["2.1.101", "2.1.101.0", 0],
	["0.158.0", "0.99.9", 1],
	["1.0.0-rc1", "1.0.0", 0],
	["2.1.9", "2.1.10", -1],
])("%s against %s", (a, b, expected) => expect(Math.sign(compareVersions(a, b))).toBe(expected));

test("no secret stands in any agent's arguments or in what other programs can read", () => {
	for (const agent of agents) {
		// Resuming, with a version above the limits tested below, brings in the optional arguments
		// as well. `env` and `files` are left out of the search, since that is where tokens are
		// handed over.
		const { args } = agent.getLaunch({ ...session, resume: true, version: "9.0.0" });
		expect(JSON.stringify([args, agent.userPlugin?.getFiles(session)]), agent.name).not.toMatch(/secret|hooked|127\.0\.0\.1/);
	}
});

test("Claude Code gets two files, and no option that its version doesn't know", () => {
	const { args, files, env } = claude.getLaunch({ ...session, resume: true });
	// These four come first whatever the version, so the check of the older version below uses
	// them again.
	const own = ["--mcp-config", "/tmp/own/mcp.json", "--settings", "/tmp/own/settings.json"];
	expect(args).toEqual([...own, "--plugin-dir", "/editor/plugin", "--continue"]);
	expect(env).toBeUndefined();
	const server = {
		type: "stdio",
		command: "/usr/bin/node",
		args: ["/editor/mcp/index.js"],
		env: {
			KORVALE_RUN_AS_SCRIPT: "1",
			KORVALE_EDITOR_MCP_URL: "http://127.0.0.1:1",
			KORVALE_EDITOR_MCP_TOKEN: "secret",
			KORVALE_EDITOR_ASSISTANT: "1",
		},
	};
	// Their order is a part of the form.
	expect(JSON.stringify(files!["mcp.json"])).toBe(JSON.stringify({ mcpServers: { "korvale-editor": server } }));
	const { permissions, hooks } = files!["settings.json"] as { permissions: { allow: string[] }; hooks: Record<string, unknown> };
	// Permissions name a tool together with its server, as in "mcp__korvale-editor__get_node".
	expect(permissions.allow).toEqual(allowedTools.map((tool) => `mcp__korvale-editor__${tool}`));
	// 2.1.101 is the first version with hooks, and the session's 2.1.283 gets the same events in
	// the same order.
	expect(Object.keys(hooks)).toEqual(claude.getHookEvents!("2.1.101"));
	const post = { type: "http", url: "http://127.0.0.1:2/Stop", headers: { "x-korvale-editor-token": "hooked" }, timeout: 5 };
	// Compared as text, because `toEqual` would accept another order of the keys. The event is the
	// last part of the URL, and the token travels in a header.
	expect(JSON.stringify(hooks["Stop"])).toBe(JSON.stringify([{ hooks: [post] }]));

	expect(claude.getHookEvents!("2.1.100")).toEqual([]);
	const older = claude.getLaunch({ ...session, version: "2.1.100", hooks: null });
	// The session still has a plug-in here, but 2.1.100 isn't given "--plugin-dir".
	expect(older.args).toEqual(own);
	// Without a listener the key `hooks` is absent, not empty.
	expect(Object.keys(older.files!["settings.json"] as object)).toEqual(["permissions"]);
	// The separator follows the session's platform, not the computer that runs the test.
	expect(claude.getLaunch({ ...session, platform: "win32", folder: "C:\\own" }).args[1]).toBe("C:\\own\\mcp.json");
});

test("Codex is told everything by its arguments", () => {
	const { args, env } = codex.getLaunch({ ...session, resume: true, version: "0.158.0" });
	// Each setting is preceded by "-c". With these flags filtered out, the subcommand and its
	// options must come before the first setting.
	expect(args.filter((argument) => argument !== "-c").slice(0, 3)).toEqual(["resume", "--last", "--no-daemon"]);
	expect(env).toEqual({ KORVALE_EDITOR_MCP_URL: "http://127.0.0.1:1", KORVALE_EDITOR_MCP_TOKEN: "secret" });
	const older = codex.getLaunch({ ...session, version: "0.157.9" }).args;
	// Three pairs of "-c" and a setting. "--no-daemon" would make it seven, so 0.157.9 doesn't get
	// it.
	expect(older).toHaveLength(6);
	// The settings stand at the odd places, after their flags. Parsing them checks what they mean
	// and leaves their spelling free.
	const [server, title, instructions] = [1, 3, 5].map((index) => parse(older[index]!));
	// `env_vars` holds only names: the URL and token reach the bridge from the environment checked
	// above and stay out of the arguments. A tool that isn't listed under `tools` falls back to
	// "prompt".
	expect(server).toEqual({
		mcp_servers: {
			"korvale-editor": {
				command: "/usr/bin/node",
				args: ["/editor/mcp/index.js"],
				env: { KORVALE_RUN_AS_SCRIPT: "1", KORVALE_EDITOR_ASSISTANT: "1" },
				env_vars: ["KORVALE_EDITOR_MCP_URL", "KORVALE_EDITOR_MCP_TOKEN"],
				startup_timeout_sec: 30,
				tool_timeout_sec: 600,
				default_tools_approval_mode: "prompt",
				tools: Object.fromEntries(allowedTools.map((tool) => [tool, { approval_mode: "approve" }])),
			},
		},
	});
	expect(title).toEqual({ tui: { terminal_title: ["activity", "run-state"] } });
	expect(instructions).toEqual({ developer_instructions: expect.stringMatching(/^You are running in .+ instructions it returns\.$/) });
	// Batch programs can't be given double quotes.
	expect(older.join(" ")).not.toContain('"');
});

test.each([String.raw`C:\a b\$x`, "it's", 'a "b" \\ c', "tab\tnew\nline", "é 🙂"])("TOML reads %j as it is", (text) => {
	// TOML has no bare values, so the string is read back as the value of a key. The samples hold
	// what a careless quoting would change: backslashes, both kinds of quotes, control characters
	// and letters beyond ASCII.
	expect(parse(`text = ${toTomlString(text)}`)).toEqual({ text });
});

test("Antigravity CLI gets a plug-in that serves all windows, and the rest by its environment", () => {
	const { args, env, files } = antigravity.getLaunch({ ...session, resume: true });
	// Nothing goes to the private folder; what the agent reads from disk is in its plug-in.
	expect([args, files]).toEqual([["--continue"], undefined]);
	// As entries, the variables are compared in their order too.
	expect(Object.entries(env!)).toEqual([
		["KORVALE_EDITOR_MCP_URL", "http://127.0.0.1:1"],
		["KORVALE_EDITOR_MCP_TOKEN", "secret"],
		["KORVALE_EDITOR_HOOKS_URL", "http://127.0.0.1:2"],
		["KORVALE_EDITOR_HOOKS_TOKEN", "hooked"],
	]);
	const getFiles = (platform: string) => antigravity.userPlugin!.getFiles({ ...session, platform });
	const switches = { KORVALE_RUN_AS_SCRIPT: "1", KORVALE_EDITOR_ASSISTANT: "1" };
	const editor = { command: "/usr/bin/node", args: ["/editor/mcp/index.js"], env: switches };
	// One file serves all windows, so it can't name a URL or token. Those come from the
	// environment of the terminal in which the agent runs.
	expect(JSON.stringify(getFiles("linux")["mcp_config.json"])).toBe(JSON.stringify({ mcpServers: { editor } }));
	type Handler = { type: string; command: string; timeout: number };
	const getHooks = (platform: string) => (getFiles(platform)["hooks.json"] as { korvale: Record<string, Handler[]> }).korvale;
	expect(getHooks("darwin")).toEqual(getHooks("linux"));
	expect(Object.keys(getHooks("linux"))).toEqual(["PreInvocation", "PostInvocation", "PostToolUse", "Stop"]);
	// Handlers of this event are wrapped in an entry with a matcher, while those of "Stop" stand
	// directly in the list, as the next statement shows.
	expect(getHooks("linux")["PostToolUse"]).toEqual([{ matcher: "*", hooks: [expect.objectContaining({ type: "command", timeout: 10 })] }]);
	const { command } = getHooks("win32")["Stop"]![0]!;
	// The interpreter puts in the URL, and curl the token: a variable that it must know before.
	expect(command.match(/%/g)).toHaveLength(3);
	// Two of the percent signs enclose the variable with the URL; the third begins curl's import
	// of the token, which has to precede its use in the double braces.
	expect(command.indexOf("--variable %KORVALE_EDITOR_HOOKS_TOKEN ")).toBeLessThan(command.indexOf("{{KORVALE_EDITOR_HOOKS_TOKEN}}"));
});

/** From idle, working and waiting. */
test.each<[string, HookInput, [WorkState, WorkState, WorkState]]>([
	["UserPromptSubmit", {}, ["working", "working", "working"]],
	["UserPromptExpansion", {}, ["working", "working", "working"]],
	["PermissionRequest", {}, ["idle", "waiting", "waiting"]],
	["Elicitation", {}, ["idle", "waiting", "waiting"]],
	["Notification", { notification_type: "idle_prompt" }, ["idle", "idle", "idle"]],
	["Notification", { notification_type: "permission_prompt" }, ["idle", "waiting", "waiting"]],
	["Notification", { notification_type: "elicitation_dialog" }, ["idle", "waiting", "waiting"]],
	["Notification", { notification_type: "elicitation_url_dialog" }, ["idle", "waiting", "waiting"]],
	["Notification", { notification_type: "auth_success" }, ["idle", "working", "waiting"]],
	["Notification", {}, ["idle", "working", "waiting"]],
	["PostToolUse", { notification_type: "idle_prompt" }, ["idle", "working", "working"]],
	["PostToolUseFailure", {}, ["idle", "working", "working"]],
	["ElicitationResult", {}, ["idle", "working", "working"]],
	["Stop", {}, ["idle", "idle", "idle"]],
	["StopFailure", {}, ["idle", "idle", "idle"]],
	["SessionEnd", {}, ["idle", "idle", "idle"]],
	["SomethingNew", {}, ["idle", "working", "waiting"]],
])("Claude Code: %s %j", (event, input, expected) => {
	// Each event is applied to all three states. A request for permission that arrives when the
	// agent is already idle leaves it idle, and a finished tool turns waiting into working but
	// doesn't wake an idle agent. The "PostToolUse" row with "idle_prompt" shows that this field
	// counts for notifications only.
	expect(states.map((state) => claude.followHook!(state, event, input).state)).toEqual(expected);
});

/**
 * Three rows share this input and differ in the state before it: from working and waiting the user
 * hears the question, from idle nothing.
 */
const asked = { notification_type: "permission_prompt", message: "Allow?" };
test.each<[string, WorkState, string, HookInput, HookNotification]>([
	["claude", "idle", "Stop", { error: "old" }, { state: "idle", tells: "end" }],
	["claude", "working", "StopFailure", { error: "busy" }, { state: "idle", tells: "error", text: "busy" }],
	["claude", "working", "StopFailure", { error: "a", last_assistant_message: "b" }, { state: "idle", tells: "error", text: "b" }],
	["claude", "working", "SessionEnd", {}, { state: "idle" }],
	["claude", "working", "Notification", asked, { state: "waiting", tells: "question", text: "Allow?" }],
	["claude", "waiting", "Notification", asked, { state: "waiting", tells: "question", text: "Allow?" }],
	["claude", "idle", "Notification", asked, { state: "idle" }],
	["claude", "working", "PermissionRequest", {}, { state: "waiting" }],
	["antigravity", "idle", "Stop", { error: "x" }, { state: "idle" }],
	["antigravity", "waiting", "PostToolUse", {}, { state: "working" }],
	["antigravity", "working", "Stop", { terminationReason: "completed" }, { state: "idle", tells: "end" }],
	["antigravity", "working", "Stop", { error: "no network" }, { state: "idle", tells: "error", text: "no network" }],
	["antigravity", "waiting", "Stop", { terminationReason: "MODEL_ERROR" }, { state: "idle", tells: "error", text: undefined }],
])("%s, %s: the user hears of %s %j", (id, state, event, input, notification) => {
	// `toEqual` takes an undefined property for a missing one, so the last row also accepts a
	// result without `text`. In the rows of Claude Code, the last message wins over `error`, and a
	// plain "Stop" ignores an old `error`.
	expect(getAgent(id).followHook!(state, event, input)).toEqual(notification);
});

// A request for action outweighs "Working" in the same title, and "Waiting for tests" is still
// work. A blank title means idle. Null differs from that: the title says nothing, as with
// "working" in lower case.
test.each<[string, WorkState | null]>([
	["⠋ Working", "working"],
	["Thinking", "working"],
	["Waiting for tests", "working"],
	["[ ! ] Action Required", "waiting"],
	["ACTION REQUIRED Working", "waiting"],
	["Ready", "idle"],
	["Starting", "idle"],
	[" ", "idle"],
	["working", null],
	["Already", null],
])("the title %j tells %s", (title, state) => expect(codex.readTitle!(title)).toBe(state));

test("questions and keys", () => {
	const texts = ["Allow calling this tool?", "Run this command?", "Allow access to this URL?", "a\n  > 1. Yes, allow once"];
	// The text before each question shows that only the end of the output matters.
	expect(texts.map((text) => antigravity.isQuestion!(`before ${text}`))).toEqual([true, true, true, true]);
	// `some` calls the method without its object and adds an index and the array, so it must use
	// neither `this` nor further parameters.
	expect(["Yes, allow once", "a > 1. Yes, allow", "Run this command"].some(antigravity.isQuestion!)).toBe(false);
	const keys = ["\x1b", "\x03", "\x1b[A", "a\x03", "a"];
	// Only Escape or Ctrl+C alone makes the state idle. An arrow key also begins with the Escape
	// character, and "a\x03" ends with Ctrl+C, yet both leave the state as it was.
	expect(states.map((state) => keys.map((key) => afterInput(state, key)))).toEqual(
		states.map((state) => ["idle", "idle", state, state, state]),
	);
});

test("programs are told by what they say", () => {
	expect(claude.parseVersion("2.1.283 (Claude Code)")).toBe("2.1.283");
	// A bare number isn't enough, since another program of that name could print it. Antigravity
	// CLI prints nothing else, so there the number must fill a line of its own.
	expect(claude.parseVersion("2.1.283")).toBeNull();
	expect(codex.parseVersion("codex-cli 0.158.0")).toBe("0.158.0");
	expect(antigravity.parseVersion("hello\n1.2.12\n")).toBe("1.2.12");
	expect(antigravity.parseVersion("version 1.2.12 is there")).toBeNull();
	// An unknown, empty or missing id leads to Claude Code.
	expect(["codex", "gemini", "", null].map((id) => getAgent(id).id)).toEqual(["codex", "claude", "claude", "claude"]);
});

test.each([
	[
		"linux",
		{
			claude: [
				"/h/.local/bin/claude",
				"/h/.claude/local/claude",
				"/opt/homebrew/bin/claude",
				"/usr/local/bin/claude",
				"/h/.npm-global/bin/claude",
				"/h/.bun/bin/claude",
			],
			codex: ["/h/.local/bin/codex", "/opt/homebrew/bin/codex", "/usr/local/bin/codex", "/h/.npm-global/bin/codex", "/h/.bun/bin/codex"],
			antigravity: ["/h/.local/bin/agy", "/opt/homebrew/bin/agy", "/usr/local/bin/agy"],
		},
	],
	[
		"win32",
		{
			claude: [
				"/h\\.local\\bin\\claude.exe",
				"A:\\npm\\claude.cmd",
				...["2.1.10", "2.1.9"].flatMap((version) =>
					["claude.exe", "bin\\claude.exe"].map((name) => `A:\\Claude\\claude-code\\${version}\\${name}`),
				),
			],
			codex: ["A:\\npm\\codex.cmd"],
			antigravity: [],
		},
	],
])("on %s agents lie where their installers put them", (platform, expected) => {
	// `list` gives the same names for any folder. "notes" must be dropped and 2.1.10 come before
	// 2.1.9, which sorting as text would reverse. The home keeps its slash on Windows, because
	// only the separators between parts depend on the platform.
	const environment = { platform, home: "/h", env: { APPDATA: "A:" }, list: () => ["2.1.9", "notes", "2.1.10"] };
	// The order of the paths is checked as well, but not their `source`.
	const found = Object.fromEntries(agents.map((agent) => [agent.id, agent.getCandidates(environment).map(({ path }) => path)]));
	expect(found).toEqual(expected);
});
