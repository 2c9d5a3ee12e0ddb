/*
 * Plays an agent that gets everything by command line: a file with the tool server, a file of
 * settings and, in recent versions, a plug-in folder. `read` checks these and keeps the set of
 * allowed tools. `report` posts the hooks of each event in turn, over HTTP to this machine.
 * index.mjs calls `read` once and then the reports around each request.
 */
import { getDefaultEnvironment } from "@modelcontextprotocol/client/stdio";
import { checkKeys, isSince, readJson, readOptions, readSkills } from "./reading.mjs";

const events =
	"UserPromptSubmit UserPromptExpansion PermissionRequest Elicitation ElicitationResult PostToolUse PostToolUseFailure Notification Stop StopFailure SessionEnd SessionStart PreToolUse SubagentStop PreCompact".split(
		" ",
	);

/**
 * `cancelsTools` makes index.mjs pass its abort signal on to the tool call, so that the server
 * hears of an interruption.
 */
export const claude = {
	cancelsTools: true,
	sayVersion: (version) => `${version} (Claude Code)`,
	question: (tool) => [`Do you want to use ${tool}? yes, no, always`],

	read(args, version) {
		// Before this version neither `--plugin-dir` nor hooks in the settings are among what is
		// accepted.
		const isRecent = isSince(version, "2.1.101");
		const options = readOptions(args, ["--mcp-config", "--settings", ...(isRecent ? ["--plugin-dir"] : [])], ["--continue"]);
		const { mcpServers, ...others } = readJson(options["--mcp-config"][0]);
		// Nothing may stand beside `mcpServers`.
		checkKeys(others, [], "--mcp-config");
		const [[serverName, server]] = Object.entries(mcpServers);
		checkKeys(server, ["type", "command", "args", "env"], serverName);
		const settings = readJson(options["--settings"][0]);
		checkKeys(settings, ["permissions", ...(isRecent ? ["hooks"] : [])], "--settings");
		checkKeys(settings.hooks ?? {}, events, "hooks");
		const [plugin] = options["--plugin-dir"] ?? [];
		if (plugin && !readJson(`${plugin}/.claude-plugin/plugin.json`).name) {
			throw new Error("the plug-in has no name");
		}
		const allowed = new Set(settings.permissions.allow);
		// Permissions hold the full name: for a server "korvale-editor", the tool "save" would be
		// `mcp__korvale-editor__save`.
		const nameOf = (tool) => `mcp__${serverName}__${tool}`;
		return {
			resume: options["--continue"] ?? false,
			server: { command: server.command, args: server.args, env: { ...getDefaultEnvironment(), ...server.env } },
			hooks: settings.hooks,
			skills: plugin ? readSkills(`${plugin}/skills`) : [],
			mayRun: (tool) => allowed.has(nameOf(tool)),
			// Holds as long as this process runs; the settings file stays as it is.
			allow: (tool) => allowed.add(nameOf(tool)),
		};
	},

	report({ hooks }) {
		async function post(event, input) {
			// An event without hooks is passed over, as are settings without any.
			for (const { hooks: list } of hooks?.[event] ?? []) {
				for (const { type, url, headers, timeout } of list) {
					// This throws, unlike a failed request below: such a hook is a mistake in the
					// settings.
					if (type !== "http" || !url.startsWith("http://127.0.0.1:")) {
						throw new Error(`the hook of ${event} can't be called`);
					}
					const body = JSON.stringify({ hook_event_name: event, cwd: process.cwd(), ...input });
					// Seconds in the settings, milliseconds here. A hook that takes longer counts
					// as failed and is passed over.
					const signal = AbortSignal.timeout(timeout * 1000);
					// A hook that fails holds nobody up.
					await fetch(url, { method: "POST", headers: { "content-type": "application/json", ...headers }, body, signal }).catch(() => {});
				}
			}
		}
		return {
			begin: (prompt) => post("UserPromptSubmit", { prompt }),
			async ask(tool) {
				await post("PermissionRequest", { tool_name: tool });
				await post("Notification", { notification_type: "permission_prompt", message: `Claude needs your permission to use ${tool}` });
			},
			used: (tool, hasFailed) => post(hasFailed ? "PostToolUseFailure" : "PostToolUse", { tool_name: tool }),
			end: () => post("Stop", {}),
			fail: (reason) => post("StopFailure", { error: "overloaded", last_assistant_message: reason }),
			leave: () => post("SessionEnd", {}),
		};
	},
};
