/*
 * Starts the package manager with "serve" in the project's folder and reads what it prints until
 * an address is known and ready, then opens that address in the browser. Once trust is given, a
 * failure in the steps before the terminal runs reaches the console line, a toast and the caller.
 * One module variable holds the server from the moment it begins to start, so a further call never
 * starts a second one beside it.
 */
import { paths, system } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import type { NodePtyInstance } from "../tools/node-pty.ts";
import { isPackageManagerAvailable } from "../tools/process.ts";
import { reasonOf } from "../tools/reason.ts";
import { ServerOutput } from "../tools/server-output.ts";
import { toast } from "../ui/toaster.tsx";
import { provideDependencies } from "./install/check-dependencies.ts";
import { readPackageManager, startPackageManager } from "./install/package-managers.ts";
import { askForTrust } from "./load/trust.ts";

/** The project's development server, from its start to its end. */
interface DevelopmentServer {
	terminal?: NodePtyInstance;
	/** Known once it answers. */
	url?: string;
	hasWindow?: boolean;
}

let server: DevelopmentServer | null = null;

/**
 * Starts the project's own server and opens its page in the browser; while it runs, the page is opened again. Rejects when the
 * package manager is missing.
 */
export async function startProjectDevProcess(editor: EditorWindow): Promise<void> {
	const { projectPath } = editor.state;
	const folder = projectPath ? paths.dirname(projectPath) : "";
	// The question can stay open for long, so the path is compared again: if the window shows
	// another project by then, nothing starts.
	if (!projectPath || !(await askForTrust(folder)) || editor.state.projectPath !== projectPath) {
		return;
	}
	if (server) {
		// A server that is still starting has no url yet, so a second call then does nothing.
		if (server.url && !server.hasWindow) {
			system.openUrl(server.url);
		}
		return;
	}
	const started: DevelopmentServer = {};
	// Nothing is awaited between the check above and this line, so two quick calls can't both
	// start a server.
	server = started;
	editor.layout.selectTab("console");
	const line = await editor.layout.console.progress("Starting the game / application...");
	const fail = (message: string) => {
		forget(started);
		line.setState({ error: true, message });
		toast.error(message);
	};
	try {
		// The window of a single scene doesn't read the project's settings.
		const packageManager = editor.state.packageManager ?? (await readPackageManager(projectPath));
		await provideDependencies(editor);
		if (!(await isPackageManagerAvailable(packageManager))) {
			throw new Error(`Package manager not available. Please install ${packageManager} that is required by the project.`);
		}
		const terminal = await startPackageManager(packageManager, "serve", folder);
		if (server !== started) {
			line.setState({ error: true, message: "The start was cancelled." });
			terminal.kill();
			return;
		}
		started.terminal = terminal;
		const output = new ServerOutput();
		const observer = terminal.onGetDataObservable.add((piece) => {
			output.read(piece);
			const { url, isReady } = output;
			if (!url || !isReady) {
				return;
			}
			// Removed at the first success, or later output would open the page again.
			terminal.onGetDataObservable.remove(observer);
			started.url = url;
			started.hasWindow = output.hasWindow;
			const open = () => system.openUrl(url);
			const link = (
				<button type="button" className="underline" onClick={open}>
					{url}
				</button>
			);
			line.setState({ done: true, message: <>Game / application is ready at {link}</> });
			output.hasWindow || open();
		});
		terminal.onExitObservable.addOnce((code) => {
			// Once the page was ready, an end only makes room for the next start. Before that it
			// is a failure, but the promise has resolved by then, so the caller doesn't learn of
			// it.
			if (started.url) {
				forget(started);
			} else {
				fail(`The game / application has ended with status ${code} before it was ready.`);
				editor.layout.console.error(output.lastLines);
			}
		});
	} catch (error) {
		fail(reasonOf(error));
		throw error;
	}
}

function forget(started: DevelopmentServer) {
	if (server === started) {
		server = null;
	}
}
