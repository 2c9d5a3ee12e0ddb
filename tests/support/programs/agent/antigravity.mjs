/*
 * Plays an agent that gets its tools, hooks and skills from plug-in folders in the user's home.
 * `read` turns the first plug-in into what index.mjs needs: the server to start, the hook groups
 * and the permissions. `report` then runs the hooks' commands as the request goes on, one after
 * the other. A hook that doesn't answer in JSON rejects, and the error reaches whoever awaits the
 * report.
 */
import { spawn } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { checkKeys, readJson, readOptions, readSkills } from "./reading.mjs";

const events = ["PreInvocation", "PostInvocation", "PostToolUse", "PreToolUse", "Stop"];

/** Of its user's home. Plug-ins are the only place where it looks for tools. */
function readPlugins() {
	const folder = join(process.env.HOME, ".gemini/config/plugins");
	return (existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [])
		.filter((entry) => entry.isDirectory() && existsSync(join(folder, entry.name, "mcp_config.json")))
		.map(({ name }) => {
			const own = join(folder, name);
			const { mcpServers } = readJson(join(own, "mcp_config.json"));
			// Takes the first server; a file that names none throws here.
			const [[serverName, server]] = Object.entries(mcpServers);
			checkKeys(server, ["command", "args", "env"], serverName);
			const groups = Object.values(readJson(join(own, "hooks.json")));
			for (const hooks of groups) {
				checkKeys(hooks, events, "hooks.json");
			}
			// Tools are known to the model by this prefix and their own name, which is why
			// `mayRun` measures both.
			const prefix = `mcp_${readJson(join(own, "plugin.json")).name}_${serverName}_`;
			return { prefix, server, groups, skills: readSkills(join(own, "skills")) };
		});
}

/** Its output must be JSON. */
function runHook({ type, command, timeout }, input) {
	return new Promise((resolve, reject) => {
		// The configuration counts in seconds, `spawn` in milliseconds.
		const child = spawn("sh", ["-c", command], { stdio: ["pipe", "pipe", "ignore"], timeout: timeout * 1000 });
		let output = "";
		child.stdout.on("data", (text) => (output += text));
		// A hook may end without reading its input; the broken pipe would otherwise end the agent.
		child.stdin.on("error", () => {});
		child.stdin.end(JSON.stringify(input));
		// Unlike `exit`, `close` comes after the output has been read to its end.
		child.once("close", () => {
			try {
				resolve(type === "command" && JSON.parse(output));
			} catch {
				reject(new Error(`the hook answered "${output}"`));
			}
		});
	});
}

export const antigravity = {
	sayVersion: (version) => `Antigravity\n${version}`,
	question: () => ["\x1b[33mAllow calling \x1b[1mthis tool?\x1b[0m", "> 1. Yes, allow once", "  2. always", "  3. no"],

	read(args) {
		const options = readOptions(args, [], ["--continue"]);
		const [plugin] = readPlugins();
		const allowed = new Set();
		return {
			resume: options["--continue"] ?? false,
			server: plugin && { command: plugin.server.command, args: plugin.server.args, env: { ...process.env, ...plugin.server.env } },
			groups: plugin?.groups ?? [],
			skills: plugin?.skills ?? [],
			mayRun(tool) {
				// The limit holds for the full name: a prefix of 25 characters leaves 39 for the
				// tool. Without a plug-in there are no tools, and index.mjs stops before it asks
				// here.
				if (plugin.prefix.length + tool.length > 64) {
					throw new Error(`the name of ${tool} is too long`);
				}
				return allowed.has(tool);
			},
			allow: (tool) => allowed.add(tool),
		};
	},

	report({ groups }) {
		async function run(event, input = {}) {
			for (const hooks of groups) {
				// An entry for "*" is a group with its handlers in `hooks`; otherwise the entry is
				// the handler itself.
				const handlers = hooks[event]?.flatMap((entry) => (entry.matcher === "*" ? entry.hooks : [entry])) ?? [];
				for (const handler of handlers) {
					await runHook(handler, { event, ...input });
				}
			}
		}
		return {
			begin: () => run("PreInvocation"),
			async ask() {}, // its screen shows the question
			used: (tool) => run("PostToolUse", { tool }),
			async end() {
				await run("PostInvocation");
				await run("Stop", { terminationReason: "completed" });
			},
			// An error is told by `Stop` too; only the reason differs from a normal end.
			fail: (error) => run("Stop", { error, terminationReason: "MODEL_ERROR" }),
		};
	},
};
