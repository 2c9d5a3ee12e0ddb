import { runAsScriptSwitch } from "desktop-shell/run-as-script";
import { type Agent, bridgeEnvironment, join, versionPattern } from "./agent.ts";

/** "PreToolUse" is missing: the tool is denied when that one doesn't decide. */
const hookEvents = ["PreInvocation", "PostInvocation", "PostToolUse", "Stop"];

/** The output of a hook must be JSON. Empty: go on. */
const hookAnswer = "{}";

/** The agent calls the tools "mcp_korvale_editor_…", and takes no name longer than 64 characters. */
const pluginName = "korvale";

const questions = [
	/Allow calling this tool\?/,
	/Run this command\?/,
	/Allow access to this URL\?/,
	// The first of several answers is chosen.
	/^\s*>\s*1\.\s*Yes, allow/m,
];

/**
 * Reports an event. The token must not appear in a list of arguments, where other accounts could read it. Without an editor the
 * agent simply continues.
 */
function getHookCommand(event: string, platform: string): string {
	const post = `-s -m 5 -X POST -H "Content-Type: application/json" --data-binary @-`;
	const orElse = `|| echo ${hookAnswer}`;
	if (platform === "win32") {
		// The interpreter replaces what stands between two percent signs, so the single one comes last. The variable must be there
		// before it is used.
		const token = `--variable %KORVALE_EDITOR_HOOKS_TOKEN --expand-header "x-korvale-editor-token: {{KORVALE_EDITOR_HOOKS_TOKEN}}"`;
		return `curl.exe ${post} "%KORVALE_EDITOR_HOOKS_URL%/${event}" ${token} ${orElse}`;
	}
	const header = `printf 'x-korvale-editor-token: %s' "$KORVALE_EDITOR_HOOKS_TOKEN"`;
	return `{ ${header} | curl ${post} -H @/dev/fd/3 "$KORVALE_EDITOR_HOOKS_URL/${event}" 3<&0 <&4; } 4<&0 ${orElse}`;
}

function createHooks(platform: string): Record<string, unknown> {
	const events = hookEvents.map((event) => {
		const handler = { type: "command", command: getHookCommand(event, platform), timeout: 10 };
		return [event, event === "PostToolUse" ? [{ matcher: "*", hooks: [handler] }] : [handler]];
	});
	return { [pluginName]: Object.fromEntries(events) };
}

export const antigravity: Agent = {
	id: "antigravity",
	name: "Antigravity CLI",
	modelName: "Gemini",
	account: "Google account",
	desktopApp: null,
	setupUrl: "https://antigravity.google/docs/cli/install/",
	getInstallCommand: (isWindows) =>
		isWindows ? "irm https://antigravity.google/cli/install.ps1 | iex" : "curl -fsSL https://antigravity.google/cli/install.sh | bash",

	interruption: "key",
	command: "agy",
	parseVersion(output) {
		const lines = output.split(/\r?\n/).map((line) => line.trim());
		return lines.findLast((line) => versionPattern.exec(line)?.[0] === line && line !== "") ?? null;
	},

	getCandidates({ platform, home, env: { LOCALAPPDATA } }) {
		const paths =
			platform === "win32"
				? LOCALAPPDATA
					? [join(platform, LOCALAPPDATA, "agy\\bin\\agy.exe")]
					: []
				: [join(platform, home, ".local/bin/agy"), "/opt/homebrew/bin/agy", "/usr/local/bin/agy"];
		return paths.map((path) => ({ path, source: "installation" }));
	},

	getLaunch: ({ resume, server, hooks }) => ({
		args: resume ? ["--continue"] : [],
		env: {
			...bridgeEnvironment(server),
			...(hooks && { KORVALE_EDITOR_HOOKS_URL: hooks.url, KORVALE_EDITOR_HOOKS_TOKEN: hooks.token }),
		},
	}),

	userPlugin: {
		name: pluginName,
		description: "Korvale Editor: the tools and skills of the editor, added by its AI assistant while it runs Antigravity CLI.",
		folder: ".gemini/config/plugins",
		reporter: "curl",
		getFiles: ({ platform, bridge }) => ({
			"mcp_config.json": {
				mcpServers: {
					editor: {
						command: bridge.command,
						args: [bridge.script],
						env: { [runAsScriptSwitch]: "1", KORVALE_EDITOR_ASSISTANT: "1" },
					},
				},
			},
			"hooks.json": createHooks(platform),
		}),
	},

	getHookEvents: () => hookEvents,
	hookAnswer,
	followHook(before, event, { error, terminationReason }) {
		if (event !== "Stop") {
			return { state: "working" };
		}
		// It also reports the end of tasks whose start was never reported.
		if (before === "idle") {
			return { state: "idle" };
		}
		const hasFailed = Boolean(error) || /error/i.test(String(terminationReason ?? ""));
		return hasFailed ? { state: "idle", tells: "error", text: error } : { state: "idle", tells: "end" };
	},
	isQuestion: (output) => questions.some((question) => question.test(output)),
};
