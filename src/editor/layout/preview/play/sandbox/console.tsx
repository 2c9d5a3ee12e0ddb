import { formatConsoleArgument } from "../../../../console-text.ts";
import { replace, type Sandbox } from "./replace.ts";

// What a game says stands in the console panel, too.

const levels = { log: "log", info: "log", warn: "warn", error: "error" } as const;

export function echoConsole(sandbox: Sandbox) {
	const panel = sandbox.editor.layout.console;
	for (const [name, level] of Object.entries(levels)) {
		replace(sandbox, console, name, (original) => (...args) => {
			panel[level](
				<>
					<b>[{name.toUpperCase()}] </b>
					{sandbox.sources.name(args.map(formatConsoleArgument).join(" "))}
				</>,
			);
			return original.apply(console, args);
		});
	}
}

export function echoUncaughtErrors(sandbox: Sandbox) {
	const { editor, restore, sources } = sandbox;
	// The browser tells nobody of an answer that is no JSON: such an error has no call stack.
	replace(
		sandbox,
		Response.prototype,
		"json",
		() =>
			async function (this: unknown) {
				return JSON.parse(await (this as Response).text());
			},
	);
	const listening = new AbortController();
	const { signal } = listening;
	restore.push(() => listening.abort());
	let last = "";
	const tell = (text: string) => {
		// Two locations in the compiled game may be one line of its sources.
		const message = sources.name(text);
		// A game may fail in the same way with each frame.
		if (message !== last) {
			last = message;
			editor.layout.console.error(
				<>
					<b>[UNCAUGHT ERROR] </b>
					{message}
				</>,
			);
		}
	};
	window.addEventListener("error", ({ error, message }) => tell(error ? formatConsoleArgument(error) : message), { signal });
	window.addEventListener("unhandledrejection", ({ reason }) => tell(`Unhandled promise rejection: ${formatConsoleArgument(reason)}`), {
		signal,
	});
}
