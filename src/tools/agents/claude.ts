/*
 * Finds, starts and follows Claude Code. Paths where the program may lie are listed, its version
 * is read from its output, and a launch becomes two configuration files plus the arguments that
 * point to them. The hooks in the settings post events to the given URL, and followHook turns each
 * event, with the state before it, into the next state and sometimes something to tell the user.
 * The version decides whether the plugin folder is passed and whether any hook events are named.
 */
import { runAsScriptSwitch } from "desktop-shell/run-as-script";
import {
	type Agent,
	bridgeEnvironment,
	type Candidate,
	compareVersions,
	type HookInput,
	type HookNotification,
	join,
	toolServerName,
	versionPattern,
	type WorkState,
} from "./agent.ts";
import { allowedTools } from "./allowed-tools.ts";

/** Older versions reject unknown options and settings. */
const firstWithHooks = "2.1.101";
const isRecent = (version: string) => compareVersions(version, firstWithHooks) >= 0;

const hookEvents = [
	"UserPromptSubmit",
	"UserPromptExpansion",
	"PermissionRequest",
	"Elicitation",
	"ElicitationResult",
	"PostToolUse",
	"PostToolUseFailure",
	"Notification",
	"Stop",
	"StopFailure",
	"SessionEnd",
];

/** Notifications of these types ask the user something. */
const questions: readonly unknown[] = ["permission_prompt", "elicitation_dialog", "elicitation_url_dialog"];

/**
 * Together with Notification, these four lists cover hookEvents. An event added there but to none
 * of them leaves the state as it was.
 */
const begins = ["UserPromptSubmit", "UserPromptExpansion"];
const asks = ["PermissionRequest", "Elicitation"];
const goesOn = ["PostToolUse", "PostToolUseFailure", "ElicitationResult"];
const ends = ["Stop", "StopFailure", "SessionEnd"];

/**
 * Only the events in `begins` lead out of idle. A PostToolUse that arrives after Stop changes
 * nothing, so a late report can't make a finished agent look busy.
 */
function getNextState(state: WorkState, event: string, type: unknown): WorkState {
	if (begins.includes(event)) {
		return "working";
	}
	if (ends.includes(event) || type === "idle_prompt") {
		return "idle";
	}
	// A background task can still ask something after the agent has finished, and nothing would tell when that is answered.
	if (state === "working" && (asks.includes(event) || questions.includes(type))) {
		return "waiting";
	}
	// An answer shows only by what follows it: waiting becomes working again once a tool has run
	// or failed, or an elicitation has its result.
	return state === "waiting" && goesOn.includes(event) ? "working" : state;
}

function followHook(before: WorkState, event: string, input: HookInput): HookNotification {
	const type = event === "Notification" ? input["notification_type"] : undefined;
	const state = getNextState(before, event, type);
	if (event === "Stop") {
		return { state, tells: "end" };
	}
	if (event === "StopFailure") {
		// With `||` an empty last message gives way to the error as well, which `??` would not do.
		return { state, tells: "error", text: input["last_assistant_message"] || input["error"] };
	}
	// PermissionRequest may have set waiting already, but tells nothing; the notification brings
	// the message. It is told from working and from waiting alike, while in idle the question
	// stays silent.
	return state === "waiting" && questions.includes(type) ? { state, tells: "question", text: input["message"] } : { state };
}

export const claude: Agent = {
	id: "claude",
	name: "Claude Code",
	modelName: "Claude",
	account: "Claude account",
	desktopApp: "the Claude desktop app",
	setupUrl: "https://code.claude.com/docs/en/setup",
	getInstallCommand: (isWindows) =>
		isWindows ? "irm https://claude.ai/install.ps1 | iex" : "curl -fsSL https://claude.ai/install.sh | bash",

	interruption: "cancels",
	command: "claude",
	parseVersion: (output) => (/claude code/i.test(output) ? (versionPattern.exec(output)?.[0] ?? null) : null),

	getCandidates({ platform, home, env, list }) {
		const isWindows = platform === "win32";
		const { APPDATA } = env;
		const installed = isWindows
			? [join(platform, home, ".local\\bin\\claude.exe"), ...(APPDATA ? [join(platform, APPDATA, "npm\\claude.cmd")] : [])]
			: [
					...[".local/bin/claude", ".claude/local/claude"].map((path) => join(platform, home, path)),
					...["/opt/homebrew/bin/claude", "/usr/local/bin/claude"],
					...[".npm-global/bin/claude", ".bun/bin/claude"].map((path) => join(platform, home, path)),
				];
		// Undefined on platforms other than Windows and macOS, so `folders` is empty there and
		// `versions!` below is never reached with null.
		const support = isWindows ? APPDATA : platform === "darwin" ? join(platform, home, "Library/Application Support") : undefined;
		const versions = support ? join(platform, support, "Claude", "claude-code") : null;
		const programs = isWindows ? ["claude.exe", "bin\\claude.exe"] : ["claude.app/Contents/MacOS/claude", "claude"];
		// Names that don't start with three numbers are dropped, and the newest version comes
		// first: 2.2.0 before 2.1.9.
		const folders = (versions ? list(versions) : []).filter((name) => /^\d+\.\d+\.\d+/.test(name)).sort((a, b) => compareVersions(b, a));
		return [
			...installed.map((path): Candidate => ({ path, source: "installation" })),
			...folders.flatMap((folder) =>
				programs.map((program): Candidate => ({ path: join(platform, versions!, folder, program), source: "desktop-app" })),
			),
		];
	},

	getLaunch({ platform, resume, version, bridge, server, hooks, folder, plugin }) {
		// May be called only when hooks are given, which the condition in the settings below
		// ensures.
		const post = (event: string) => ({
			type: "http",
			url: `${hooks!.url}/${event}`,
			headers: { "x-korvale-editor-token": hooks!.token },
			timeout: 5,
		});
		return {
			files: {
				"mcp.json": {
					mcpServers: {
						[toolServerName]: {
							type: "stdio",
							command: bridge.command,
							args: [bridge.script],
							env: { [runAsScriptSwitch]: "1", ...bridgeEnvironment(server), KORVALE_EDITOR_ASSISTANT: "1" },
						},
					},
				},
				"settings.json": {
					permissions: { allow: allowedTools.map((tool) => `mcp__${toolServerName}__${tool}`) },
					...(hooks && { hooks: Object.fromEntries(hookEvents.map((event) => [event, [{ hooks: [post(event)] }]])) }),
				},
			},
			args: [
				...["--mcp-config", join(platform, folder, "mcp.json"), "--settings", join(platform, folder, "settings.json")],
				...(plugin && isRecent(version) ? ["--plugin-dir", plugin] : []),
				...(resume ? ["--continue"] : []),
			],
		};
	},

	getHookEvents: (version) => (isRecent(version) ? hookEvents : []),
	hookAnswer: "",
	followHook,
};
