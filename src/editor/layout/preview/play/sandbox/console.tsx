import { listenIn } from "desktop-shell/page";
import { getWorkerChannel } from "../../../../../tools/scripts/worker-console.ts";
import { formatConsoleArgument, formatConsoleCall } from "../../../../console-text.ts";
import { replace, type Sandbox } from "./replace.ts";

// What a game says stands in the console panel, too.

const levels = { log: "log", info: "log", debug: "log", table: "log", trace: "log", warn: "warn", error: "error" } as const;

type Level = keyof typeof levels;

function hearWorkers<T>({ sources, restore }: Sandbox, kind: Parameters<typeof getWorkerChannel>[0], listener: (message: T) => void) {
	const channel = new BroadcastChannel(getWorkerChannel(kind, sources.compiledPath));
	channel.onmessage = ({ data }) => listener(data);
	restore.push(() => channel.close());
}

export function echoConsole(sandbox: Sandbox) {
	const panel = sandbox.editor.layout.console;
	const echo = (name: Level, args: unknown[]) =>
		panel[levels[name]](
			<>
				<b>[{name.toUpperCase()}] </b>
				{sandbox.sources.name(formatConsoleCall(args))}
			</>,
		);
	// The engine speaks in the editor's own.
	for (const owner of [console, sandbox.page.console]) {
		for (const name of Object.keys(levels) as Level[]) {
			replace(sandbox, owner, name, (original) => (...args) => {
				echo(name, args);
				return original.apply(owner, args);
			});
		}
	}
	replace(sandbox, sandbox.page.console, "assert", (original) => (condition, ...args) => {
		if (!condition) {
			echo("error", ["Assertion failed:", ...args]);
		}
		return original.call(sandbox.page.console, condition, ...args);
	});
	hearWorkers<[Level, unknown[]]>(sandbox, "console", (message) => echo(...message));
}

/** What page.html forbids. In HTML that a game makes of a player's name, a script would have all rights of the editor. */
export function tellRefusals({ editor, page }: Sandbox) {
	const told = new Set<string>();
	listenIn(page, "securitypolicyviolation", ({ blockedURI, sample }) => {
		const isInHtml = blockedURI === "inline" || blockedURI.startsWith(location.origin);
		// The rows of a list have the same handler, each with an argument of its own.
		const refused = sample.replace(/\(.*/s, "") || blockedURI;
		if (told.has(refused)) {
			return;
		}
		told.add(refused);
		editor.layout.console.warn(
			isInHtml
				? `A script in the game's HTML doesn't run in the editor, since it could be a stranger's: ${sample || blockedURI}. Use addEventListener or import instead.`
				: `The game can't load ${blockedURI} in the editor: scripts, workers and frames come only from its project there.`,
		);
	});
}

export function echoUncaughtErrors(sandbox: Sandbox) {
	const { editor, page, restore, sources } = sandbox;
	// The browser tells nobody of an answer that is no JSON: such an error has no call stack.
	page.Response.prototype.json = async function () {
		return page.JSON.parse(await this.text());
	};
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
	// An error of a worker comes without its call stack.
	const tellError = ({ error, message, filename, lineno, colno }: ErrorEvent) =>
		tell(error ? formatConsoleArgument(error) : `${message}\n    at ${filename}:${lineno}:${colno}`);
	const tellRejection = ({ reason }: Pick<PromiseRejectionEvent, "reason">) =>
		tell(`Unhandled promise rejection: ${formatConsoleArgument(reason)}`);
	// The browser keeps what its own console says about the editor's page, and with an error of the game all of the game's. Such an
	// error has the classes of its own page.
	const keepOffConsole = (event: Event, thrown: unknown) => thrown instanceof Object || event.preventDefault();
	window.addEventListener("error", (event) => keepOffConsole(event, event.error), { signal });
	window.addEventListener("unhandledrejection", (event) => keepOffConsole(event, event.reason), { signal });
	window.addEventListener("error", tellError, { signal });
	window.addEventListener("unhandledrejection", tellRejection, { signal });
	listenIn(page, "error", tellError);
	listenIn(page, "unhandledrejection", tellRejection);
	hearWorkers(sandbox, "rejection", tellRejection);
}
