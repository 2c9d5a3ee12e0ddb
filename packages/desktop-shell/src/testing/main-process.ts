// A main process of its own, which tests can kill. Prints one line of state once its page has everything open.
import { createShell } from "../main/index.ts";
import type { Window } from "../main/windows/window.ts";
import { programsFor } from "./open-shell.ts";

const [, , folder = "", page = ""] = process.argv;

const shell = await createShell({
	name: "shell-test",
	title: "Shell test",
	version: "1.0.0",
	applicationFolder: folder,
	isPackaged: false,
	programs: programsFor(page),
	profileFolder: `${folder}/.profile`,
	debuggingPort: 0,
	headless: true,
	onSecondStart: ({ commandLine }) => {
		console.log(JSON.stringify({ secondStart: commandLine.slice(2) }));
		return undefined;
	},
});
if (!shell) {
	console.log(JSON.stringify({ alreadyRuns: true }));
	process.exit(0);
}
shell.on("browser-gone", () => {
	console.log(JSON.stringify({ browserGone: true }));
	process.exit(0);
});
const window = (await shell.createWindow({ kind: "test", page })) as Window;
await window.once("loaded");
const expression = `(async () => {
	const { terminals, processes, application } = shell;
	const seen = localStorage.getItem("count") ?? "0";
	localStorage.setItem("count", String(Number(seen) + 1));
	let output = "";
	const terminal = await terminals.start("", "t", { file: "sh", args: ["-c", "echo $$; trap '' HUP TERM; sleep 1000"] });
	terminal.onData = (text) => { output += text; };
	processes.run("sh", ["-c", "echo $$; sleep 1000 & wait"], { onOutput: (text) => { output += text; } });
	while (output.trim().split(/\\s+/).length < 2) await new Promise((resolve) => setTimeout(resolve, 20));
	return { seen, ids: [application.processId, ...output.trim().split(/\\s+/).map(Number)] };
})()`;
const outcome = await window.command<{ result: { value: object } }>("Runtime.evaluate", {
	expression,
	awaitPromise: true,
	returnByValue: true,
});
// Before the first output: tests may end the process as soon as they read it.
process.on("SIGTERM", async () => {
	await shell.quit();
	process.exit(0);
});
console.log(JSON.stringify({ ...outcome?.result.value, port: shell.debuggingPort }));
