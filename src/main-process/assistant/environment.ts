import { runAsScriptSwitch } from "desktop-shell/run-as-script";

/** Variables of the editor, and those by which other agents and code editors mark the processes that they start. */
const kept = new Set(
	`DEBUG ${runAsScriptSwitch} TERM_PROGRAM TERM_PROGRAM_VERSION
	CLAUDECODE CLAUDE_PID CLAUDE_EFFORT CLAUDE_CODE_ENTRYPOINT CLAUDE_CODE_CHILD_SESSION CLAUDE_CODE_EXECPATH
	CLAUDE_CODE_MESSAGING_SOCKET CLAUDE_CODE_MESSAGING_TOKEN CLAUDE_CODE_SESSION_ATTENDED CLAUDE_CODE_SESSION_ID CLAUDE_CODE_SSE_PORT
	ANTIGRAVITY_LS_ADDRESS ANTIGRAVITY_CSRF_TOKEN ANTIGRAVITY_SIDECAR_WEB_PORT ANTIGRAVITY_SIDECAR_UI_TOKEN ANTIGRAVITY_AGENTAPI_EXE
	ANTIGRAVITY_EXECUTABLE_DATA_DIR`.split(/\s+/),
);

/** The user's own settings among the names that are removed. */
const given = ["CODEX_HOME", "CODEX_CA_CERTIFICATE"];

const isKeptBack = (name: string) => kept.has(name) || name.startsWith("VSCODE_") || (name.startsWith("CODEX_") && !given.includes(name));

/** The environment that an agent inherits. */
export function getAgentEnvironment(environment: NodeJS.ProcessEnv = process.env): Record<string, string> {
	const inherited = Object.entries(environment).filter(
		(entry): entry is [string, string] => entry[1] !== undefined && !isKeptBack(entry[0]),
	);
	return { ...Object.fromEntries(inherited), TERM: "xterm-256color", COLORTERM: "truecolor" };
}
