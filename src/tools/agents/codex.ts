/*
 * Finds and starts Codex, and reads its state from the title of the terminal. The launch asks for
 * no files: the server, the title and the instructions are passed as `-c` arguments written in
 * TOML, while the values of bridgeEnvironment travel in the environment. readTitle depends on that
 * launch, which sets the title to show the activity and the run state.
 */
import { runAsScriptSwitch } from "desktop-shell/run-as-script";
import { type Agent, bridgeEnvironment, type Candidate, compareVersions, join, toolServerName, versionPattern } from "./agent.ts";
import { allowedTools } from "./allowed-tools.ts";

/** Without the option it uses a server of its own that can't take what it is given here. Older ones refuse it. */
const firstWithoutDaemon = "0.158.0";

/** One line without quotes, so that it can stand in a literal text. */
const developerInstructions = [
	"You are running in the AI assistant panel of the Korvale Editor: the user sees the editor next to you, and the editor is connected to you through the MCP server korvale-editor.",
	"Do everything that concerns the scene (nodes, meshes, materials, lights, cameras, assets, scripts, physics, testing the game) with the tools of this server, never by editing the files of the project by hand.",
	"Its tools are named mcp__korvale_editor__<tool>, for example mcp__korvale_editor__get_scene_hierarchy. When they are not listed, they are deferred: find them in ALL_TOOLS and call them from exec through the global tools object, for example await tools.mcp__korvale_editor__get_scene_hierarchy({}).",
	"Before your first action on the scene, call mcp__korvale_editor__get_instructions and follow the instructions it returns.",
].join(" ");

/** Literal where it can be: batch programs can't be given double quotes. */
export const toTomlString = (value: string): string => (/['\p{Cc}]/u.test(value) ? JSON.stringify(value) : `'${value}'`);
/**
 * The values a and b become ['a', 'b']; no values give [], which is valid TOML too.
 */
const toTomlList = (values: readonly string[]) => `[${values.map(toTomlString).join(", ")}]`;

export const codex: Agent = {
	id: "codex",
	name: "Codex",
	modelName: "Codex",
	account: "ChatGPT account or OpenAI API key",
	desktopApp: null,
	setupUrl: "https://developers.openai.com/codex/cli",
	getInstallCommand: (isWindows) =>
		isWindows ? "irm https://chatgpt.com/codex/install.ps1 | iex" : "curl -fsSL https://chatgpt.com/codex/install.sh | sh",

	interruption: "title",
	command: "codex",
	parseVersion: (output) => (/codex/i.test(output) ? (versionPattern.exec(output)?.[0] ?? null) : null),

	// A variable that isn't set leaves its path out instead of giving a broken one. On macOS, two
	// folders times two app names add four more candidates, after the installed ones.
	getCandidates({ platform, home, env: { LOCALAPPDATA, APPDATA } }) {
		const inHome = (path: string) => join(platform, home, path);
		const installed =
			platform === "win32"
				? [
						...(LOCALAPPDATA ? [join(platform, LOCALAPPDATA, "Programs\\OpenAI\\Codex\\bin\\codex.exe")] : []),
						...(APPDATA ? [join(platform, APPDATA, "npm\\codex.cmd")] : []),
					]
				: [
						inHome(".local/bin/codex"),
						...["/opt/homebrew/bin/codex", "/usr/local/bin/codex"],
						...[".npm-global/bin/codex", ".bun/bin/codex"].map(inHome),
					];
		const applications = platform === "darwin" ? ["/Applications", inHome("Applications")] : [];
		return [
			...installed.map((path): Candidate => ({ path, source: "installation" })),
			...applications.flatMap((folder) =>
				["ChatGPT", "Codex"].map((name): Candidate => ({ path: `${folder}/${name}.app/Contents/Resources/codex`, source: "desktop-app" })),
			),
		];
	},

	skillsFolder: ".agents/skills",

	// `resume` is a subcommand, so it stands before the options. Of bridgeEnvironment only the
	// names reach the arguments, through env_vars; the values go into env. Both must come from the
	// same server, or a name would be passed on without its value.
	getLaunch({ resume, version, bridge, server }) {
		// Tools listed here run without a question, and the rest fall under the default mode
		// 'prompt' below. For get_node the entry reads: get_node = { approval_mode = 'approve' }.
		const tools = allowedTools.map((tool) => `${tool} = { approval_mode = 'approve' }`).join(", ");
		// The entries are joined with commas into one inline table, so each must be a complete key
		// and value without a line break.
		const settings = [
			`command = ${toTomlString(bridge.command)}`,
			`args = ${toTomlList([bridge.script])}`,
			`env = { ${runAsScriptSwitch} = '1', KORVALE_EDITOR_ASSISTANT = '1' }`,
			`env_vars = ${toTomlList(Object.keys(bridgeEnvironment(server)))}`,
			// Large assets take long.
			...["startup_timeout_sec = 30", "tool_timeout_sec = 600"],
			"default_tools_approval_mode = 'prompt'",
			`tools = { ${tools} }`,
		];
		return {
			env: bridgeEnvironment(server),
			args: [
				...(resume ? ["resume", "--last"] : []),
				...(compareVersions(version, firstWithoutDaemon) >= 0 ? ["--no-daemon"] : []),
				...["-c", `mcp_servers.${toolServerName}={ ${settings.join(", ")} }`],
				...["-c", `tui.terminal_title=${toTomlList(["activity", "run-state"])}`],
				...["-c", `developer_instructions=${toTomlString(developerInstructions)}`],
			],
		};
	},

	readTitle(title) {
		// Checked first, so that a title which also names an activity still counts as waiting.
		if (/action required/i.test(title)) {
			return "waiting";
		}
		// The word Waiting in a title counts as working; only the words above give the state
		// waiting.
		if (/\b(Working|Thinking|Waiting)\b/.test(title)) {
			return "working";
		}
		// Null when the title has text but none of the known words, so no state can be read from
		// it.
		return title.trim() === "" || /\b(Ready|Starting)\b/.test(title) ? "idle" : null;
	},
};
