// Plays the coding agents, as strictly as the real ones: index.mjs <agent> <version> <what the editor gives it ...>
// What a test types, a tool's name with its arguments, stands for what a model would decide. See `requests` below for more.
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { antigravity } from "./antigravity.mjs";
import { claude } from "./claude.mjs";
import { codex } from "./codex.mjs";
import { Screen } from "./screen.mjs";

const home = process.env.HOME;
const [name, version, ...args] = process.argv.slice(2);
/**
 * The command is `agy`, so that is the name by which this agent is started and logged.
 */
const kind = { claude, codex, agy: antigravity }[name];

/** Tests read what has reached the agent. */
const log = (fact) => appendFileSync(join(home, "agents.log"), `${JSON.stringify({ agent: name, ...fact })}\n`);

// Comes before the checks of variables and terminal, so the version can be asked from anywhere.
if (args[0] === "--version") {
	log({ asked: "version", cwd: process.cwd() });
	console.log(kind.sayVersion(version));
	process.exit();
}

function refuse(reason) {
	console.error(`error: ${reason}`);
	process.exit(1);
}

/** Marks of other sessions and code editors. An editor that was started there keeps them. */
const foreign =
	/^(DEBUG|TERM_PROGRAM.*|KORVALE_RUN_AS_SCRIPT|CLAUDECODE|CLAUDE_(PID|EFFORT|CODE_(ENTRYPOINT|CHILD_SESSION|EXECPATH|MESSAGING_.*|SESSION_.*|SSE_PORT))|ANTIGRAVITY_(LS_ADDRESS|CSRF_TOKEN|SIDECAR_.*|AGENTAPI_EXE|EXECUTABLE_DATA_DIR)|VSCODE_.*|CODEX_(?!HOME$|CA_CERTIFICATE$).*)$/;
/**
 * Names decide, not values: even an empty variable counts. `CODEX_HOME` may pass, other names that
 * begin with `CODEX_` may not.
 */
const leaked = Object.keys(process.env).filter((variable) => foreign.test(variable));
if (leaked.length > 0) {
	refuse(`${leaked.join(", ")} reached the agent`);
}
if (process.env.TERM !== "xterm-256color" || process.env.COLORTERM !== "truecolor" || !process.stdout.isTTY) {
	refuse("this is no terminal that it knows");
}

let given;
// Whatever `read` finds wrong ends the process here, so `given` is set from here on.
try {
	given = kind.read(args, version);
} catch (error) {
	refuse(error.message);
}

/**
 * One conversation for each agent and working folder. Encoding makes the path a single file name:
 * `/tmp/a` becomes `%2Ftmp%2Fa`.
 */
const conversationFile = join(home, ".conversations", name, encodeURIComponent(process.cwd()));
const conversation = given.resume && existsSync(conversationFile) ? readFileSync(conversationFile, "utf8").split("\n") : [];
if (given.resume && conversation.length === 0) {
	refuse("there is no conversation to continue");
}

const client = new Client({ name, version });
let tools = [];
// An agent without a server still runs, with no tools.
if (given.server) {
	// Its own client asks nobody else for variables.
	await client.connect(new StdioClientTransport({ ...given.server, stderr: "ignore" })).catch((error) => refuse(error.message));
	({ tools } = await client.listTools());
}
// Written once the tools are listed, so a start that was refused leaves no such entry.
log({ started: args, cwd: process.cwd(), pid: process.pid, server: given.server, skills: given.skills.map((skill) => skill.name) });

const screen = new Screen(`${kind.sayVersion(version)} 🙂 ${tools.length} tools, ${given.skills.length} skills`, log);
for (const line of conversation.length > 0 ? [...conversation, "Welcome back"] : []) {
	screen.print(line);
}
const reports = kind.report(given);
// Only an agent that shows its state at rest has this report.
await reports.rest?.();

const wait = (milliseconds, signal) =>
	new Promise((resolve, reject) => {
		const timer = setTimeout(resolve, milliseconds);
		// Rejects at once with the reason of the abort, which ends a `wait` or `draw` before its
		// time.
		signal.addEventListener("abort", () => {
			clearTimeout(timer);
			reject(signal.reason);
		});
	});

/** What can be asked for beside tools. */
const requests = {
	/** Works for some seconds. */
	async wait(seconds, signal) {
		await wait(Number(seconds) * 1000, signal);
	},
	/** The request ends with an error. */
	async fail(reason) {
		// The mark tells `answer` to report a failure of the agent; other errors count as a normal
		// end of the request.
		throw Object.assign(new Error(reason || "the model is overloaded"), { endsRequest: true });
	},
	/** Draws its whole screen twenty times a second, for some seconds. */
	async draw(seconds, signal) {
		// For 2 seconds these are 40 frames, 50 milliseconds apart.
		for (let frame = 0; frame < Number(seconds) * 20; frame++) {
			screen.draw(`${"▁▂▃▄▅▆▇█"[frame % 8]} ${frame}`);
			await wait(50, signal);
		}
	},
	async background() {
		screen.print(`on ${await screen.askBackground()}`);
	},
};

/**
 * Checks that the tool exists, asks when it isn't allowed yet, calls it and returns the text for
 * the screen. An answer other than "yes" or "always" is a result and no error, so the request ends
 * normally.
 */
async function runTool(tool, text, signal) {
	if (!tools.some((offered) => offered.name === tool)) {
		throw new Error(`there is no tool "${tool}"`);
	}
	if (!given.mayRun(tool)) {
		await reports.ask(tool);
		const answer = await screen.ask(kind.question(tool), signal);
		if (answer === "always") {
			// Later calls of this tool skip the question.
			given.allow(tool);
		} else if (answer !== "yes") {
			return "was refused";
		}
	}
	// Ten minutes for a call, since tools may work for long.
	const cancelled = kind.cancelsTools ? { signal } : {};
	const call = client.callTool({ name: tool, arguments: JSON.parse(text || "{}") }, { timeout: 600_000, ...cancelled });
	// Other agents only stop listening.
	const interrupted = new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
	// An interruption ends the waiting even where the call itself goes on.
	const { content, isError } = await Promise.race([call, interrupted]);
	const answer = content[0]?.text ?? content[0]?.type ?? "";
	// Tests get up to 50,000 characters of the answer, the screen only 60.
	log({ tool, isError: isError ?? false, answer: answer.slice(0, 50_000) });
	await reports.used(tool, isError);
	return `${isError ? "failed" : "done"}: ${answer.slice(0, 60)}`;
}

/**
 * One request from its line to its end: the conversation is stored, the start reported, the work
 * done or stopped, and the end reported. Errors of the work are shown and don't end the agent.
 */
async function answer(line) {
	const [first, ...rest] = line.split(" ");
	const text = rest.join(" ");
	if (first === "exit") {
		// Doesn't come back, as `end` exits the process; the line isn't stored either.
		await end(Number(text || 0));
	}
	// Stored before the work begins, so a request that fails or is interrupted is part of what
	// `--continue` shows.
	conversation.push(line);
	mkdirSync(dirname(conversationFile), { recursive: true });
	writeFileSync(conversationFile, conversation.join("\n"));
	const work = new AbortController();
	screen.onStop = () => work.abort(new Error("was interrupted"));
	await reports.begin(line);
	try {
		// `hasOwn` keeps inherited names such as "toString" from counting as requests; they are
		// looked up as tools. Requests return nothing, which prints as "is done".
		const request = Object.hasOwn(requests, first) ? requests[first](text, work.signal) : runTool(first, text, work.signal);
		screen.print(`${first} ${(await request) ?? "is done"}`);
		await reports.end();
	} catch (error) {
		screen.print(`${first} ${work.signal.aborted ? "was interrupted" : error.message}`);
		// Whoever interrupts it knows that it has stopped.
		await (work.signal.aborted ? reports.rest?.() : error.endsRequest ? reports.fail(error.message) : reports.end());
	} finally {
		// Between requests there is nothing to stop.
		screen.onStop = null;
		// Comes last, after the reports, whichever way the request ended.
		log({ answered: line });
	}
}

/**
 * Reports first, while the process still can, then gives the terminal back and closes the
 * connection to the server.
 */
async function end(code) {
	await reports.leave?.();
	screen.close();
	await client.close();
	process.exit(code);
}

// The terminal was closed; 129 is 128 and the number of this signal.
process.on("SIGHUP", () => void end(129));
// The next request is read when the last is done, so requests never overlap.
for (;;) {
	await answer(await screen.readRequest());
}
