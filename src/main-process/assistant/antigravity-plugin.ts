import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { type AgentSession, runAsScriptSwitch } from "../../tools/agents/agent.ts";
import { antigravityHookAnswer, antigravityHookEvents } from "../../tools/agents/antigravity.ts";
import { isRunning } from "./session-folder.ts";

/*
 * This agent takes tools and hooks from plug-ins of its user only, so the editor puts one there while it runs the agent. It holds
 * no secrets: addresses and tokens are in the environment of those that the editor starts. A file for each session says who
 * needs it.
 */

const name = "korvale";
const description = "Korvale Editor: the tools and skills of the editor, added by its AI assistant while it runs Antigravity CLI.";

export const getAntigravityPluginDirectory = (home = homedir()): string => join(home, ".gemini/config/plugins", name);

function isOurs(folder: string): boolean {
	try {
		return JSON.parse(readFileSync(join(folder, "plugin.json"), "utf8")).description === description;
	} catch {
		return false;
	}
}

/** Reports an event. The token must not stand in any list of arguments, where other accounts can read it. */
function getHookCommand(event: string, platform: string): string {
	const post = `-s -m 5 -X POST -H "Content-Type: application/json" --data-binary @-`;
	const answer = `|| echo ${antigravityHookAnswer}`;
	if (platform === "win32") {
		// The interpreter replaces what stands between two signs, so the single one comes last.
		const token = `--expand-header "x-korvale-editor-token: {{KORVALE_EDITOR_HOOKS_TOKEN}}" --variable %KORVALE_EDITOR_HOOKS_TOKEN`;
		return `curl.exe ${post} "%KORVALE_EDITOR_HOOKS_URL%/${event}" ${token} ${answer}`;
	}
	const header = `printf 'x-korvale-editor-token: %s' "$KORVALE_EDITOR_HOOKS_TOKEN"`;
	return `{ ${header} | curl ${post} -H @/dev/fd/3 "$KORVALE_EDITOR_HOOKS_URL/${event}" 3<&0 <&4; } 4<&0 ${answer}`;
}

export function createAntigravityHooks(platform: string = process.platform): Record<string, unknown> {
	const events = antigravityHookEvents.map((event) => {
		const handler = { type: "command", command: getHookCommand(event, platform), timeout: 10 };
		return [event, event === "PostToolUse" ? [{ matcher: "*", hooks: [handler] }] : [handler]];
	});
	return { [name]: Object.fromEntries(events) };
}

const sessionsOf = (folder: string) => join(folder, ".sessions");

export function addAntigravityPlugin(sessionId: string, { bridge, plugin }: AgentSession, folder = getAntigravityPluginDirectory()): void {
	if (existsSync(folder) && readdirSync(folder).length > 0 && !isOurs(folder)) {
		throw new Error(`Antigravity CLI already has a plugin named "korvale" that the editor didn't write: "${folder}".`);
	}
	const write = (file: string, content: unknown) => writeFileSync(join(folder, file), JSON.stringify(content, null, "\t"));
	mkdirSync(folder, { recursive: true });
	// First: a folder without it counts as somebody else's.
	write("plugin.json", { name, description });
	mkdirSync(sessionsOf(folder), { recursive: true });
	writeFileSync(join(sessionsOf(folder), sessionId), JSON.stringify({ pid: process.pid }));
	const env = { [runAsScriptSwitch]: "1", KORVALE_EDITOR_ASSISTANT: "1" };
	write("mcp_config.json", { mcpServers: { editor: { command: bridge.command, args: [bridge.script], env } } });
	write("hooks.json", createAntigravityHooks());
	if (plugin && existsSync(join(plugin, "skills"))) {
		rmSync(join(folder, "skills"), { recursive: true, force: true });
		cpSync(join(plugin, "skills"), join(folder, "skills"), { recursive: true });
	}
}

function isUsed(folder: string): boolean {
	const sessions = existsSync(sessionsOf(folder)) ? readdirSync(sessionsOf(folder)) : [];
	return sessions.some((session) => {
		try {
			const { pid } = JSON.parse(readFileSync(join(sessionsOf(folder), session), "utf8"));
			return typeof pid === "number" && isRunning(pid);
		} catch {
			return false; // it is just being written or removed
		}
	});
}

/** Without a session: takes away what a killed application has left. Never fails. */
export function removeAntigravityPlugin(sessionId?: string, folder = getAntigravityPluginDirectory()): void {
	try {
		if (!isOurs(folder)) {
			return;
		}
		if (sessionId) {
			rmSync(join(sessionsOf(folder), sessionId), { force: true });
		}
		if (!isUsed(folder)) {
			// What says whose it is goes last.
			for (const entry of readdirSync(folder).filter((entry) => entry !== "plugin.json")) {
				rmSync(join(folder, entry), { recursive: true, force: true });
			}
			rmSync(folder, { recursive: true, force: true });
		}
	} catch {
		// The next removal takes the rest.
	}
}
