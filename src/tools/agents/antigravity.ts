import { type Agent, bridgeEnvironment, join, versionPattern } from "./agent.ts";

/** "PreToolUse" is missing: the tool is denied when that one doesn't decide. */
export const antigravityHookEvents = ["PreInvocation", "PostInvocation", "PostToolUse", "Stop"];

/** Its output must be JSON. Empty: go on. */
export const antigravityHookAnswer = "{}";

const questions = [
	/Allow calling this tool\?/,
	/Run this command\?/,
	/Allow access to this URL\?/,
	// The first of several answers is chosen.
	/^\s*>\s*1\.\s*Yes, allow/m,
];

/** It takes tools only from its user's own plug-ins: see the main process. */
export const antigravity: Agent = {
	id: "antigravity",
	name: "Antigravity CLI",
	modelName: "Gemini",
	account: "Google account",
	desktopApp: null,
	setupUrl: "https://antigravity.google/docs/cli/install/",
	getInstallCommand: (isWindows) =>
		isWindows ? "irm https://antigravity.google/cli/install.ps1 | iex" : "curl -fsSL https://antigravity.google/cli/install.sh | bash",

	command: "agy",
	parseVersion(output) {
		const lines = output.split(/\r?\n/).map((line) => line.trim());
		return lines.findLast((line) => versionPattern.exec(line)?.[0] === line && line !== "") ?? null;
	},

	getCandidates({ platform, home, env: { LOCALAPPDATA } }) {
		const places =
			platform === "win32"
				? LOCALAPPDATA
					? [join(platform, LOCALAPPDATA, "agy\\bin\\agy.exe")]
					: []
				: [join(platform, home, ".local/bin/agy"), "/opt/homebrew/bin/agy", "/usr/local/bin/agy"];
		return places.map((path) => ({ path, source: "installation" }));
	},

	getLaunch: ({ resume, server, hooks }) => ({
		args: resume ? ["--continue"] : [],
		env: {
			...bridgeEnvironment(server),
			...(hooks && { KORVALE_EDITOR_HOOKS_URL: hooks.url, KORVALE_EDITOR_HOOKS_TOKEN: hooks.token }),
		},
	}),

	getHookEvents: () => antigravityHookEvents,
	hookAnswer: antigravityHookAnswer,
	afterHook: (_state, event) => (event === "Stop" ? "idle" : "working"),
	isQuestion: (output) => questions.some((question) => question.test(output)),
};
