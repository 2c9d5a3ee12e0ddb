// Plays a coding agent: takes what the editor gives it as strictly as the real one, and calls the tools that are typed.
import { readFileSync, writeFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";

const args = process.argv.slice(2);
// Answered before anything else is checked, since this call comes without the options.
if (args[0] === "--version") {
	console.log("2.1.283 (Claude Code)");
	process.exit();
}
const options = {};
while (args.length > 0) {
	const name = args.shift();
	if (name === "--continue") {
		options[name] = true;
	} else if (["--mcp-config", "--settings", "--plugin-dir"].includes(name)) {
		options[name] = args.shift();
	} else {
		console.error(`error: unknown option '${name}'`);
		process.exit(1);
	}
}
/**
 * Variables that the editor has to hold back when it starts an agent; one that is set but empty
 * doesn't count.
 */
const keptBack = ["DEBUG", "TERM_PROGRAM", "CLAUDECODE"].filter((name) => process.env[name]);
if (keptBack.length > 0) {
	console.error(`error: ${keptBack} reached the agent`);
	process.exit(1);
}

const read = (name) => JSON.parse(readFileSync(options[name], "utf8"));
const { permissions, hooks } = read("--settings");
const { command, args: bridge, env } = read("--mcp-config").mcpServers["korvale-editor"];
// The content doesn't matter: reading throws when the plug-in folder lacks this skill.
readFileSync(`${options["--plugin-dir"]}/skills/build-scene/SKILL.md`);

async function tell(event, input = {}) {
	// Takes the first hook of the first entry, so an event without one throws here.
	const [{ url, headers }] = hooks[event][0].hooks;
	const { status } = await fetch(url, { method: "POST", headers, body: JSON.stringify(input) });
	// A refused hook is printed and the agent goes on, so tests find it in the output.
	if (status !== 200) {
		console.log(`hook ${event}: ${status}`);
	}
}

// Tests use the same tools by a client of their own.
writeFileSync(`${process.env.HOME}/bridge.json`, JSON.stringify({ command, args: bridge, env }));
/**
 * The bridge is started as a child process that speaks over its standard input and output, with
 * exactly the command and variables of the configuration.
 */
const client = new Client({ name: "agent", version: "1" });
await client.connect(new StdioClientTransport({ command, args: bridge, env }));
const { tools } = await client.listTools();
console.log(`${options["--continue"] ? "Welcome back" : "Hello"}, ${tools.length} tools`);

const lines = createInterface({ input: process.stdin, output: process.stdout, prompt: "agent> " });
lines.prompt();
for await (const line of lines) {
	// A line is a tool's name and its arguments as JSON, which may hold spaces and is joined again
	// below. `exit 3` ends with code 3.
	const [name, ...rest] = line.trim().split(" ");
	if (name === "exit") {
		process.exit(Number(rest[0] ?? 0));
	}
	if (name) {
		await tell("UserPromptSubmit");
		// Tools that the settings allow run without a question. For others both hooks are told
		// before the question shows.
		if (!permissions.allow.includes(`mcp__korvale-editor__${name}`)) {
			await tell("PermissionRequest");
			await tell("Notification", { notification_type: "permission_prompt", message: `Allow ${name}?` });
			// Waits for a line, whatever it says; the tool runs after it.
			await new Promise((resolve) => lines.question(`Allow ${name}? `, resolve));
		}
		const { content, isError } = await client.callTool({ name, arguments: JSON.parse(rest.join(" ") || "{}") });
		console.log(isError ? "failed:" : "done:", content[0].text?.slice(0, 200));
		await tell("PostToolUse");
		await tell("Stop");
	}
	lines.prompt();
}
