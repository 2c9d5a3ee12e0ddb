import { paths, system } from "desktop-shell/page";
import { toast } from "sonner";
import type { EditorWindow } from "../editor/editor-window.ts";
import { clearTimeout, setTimeout } from "../tools/load-time-timers.ts";
import { execNodePty, type NodePtyInstance } from "../tools/node-pty.ts";
import { isPackageManagerAvailable } from "../tools/process.ts";
import { askForTrust } from "./load/trust.ts";

/** The project's development server, from its start to its end. */
interface DevelopmentServer {
	terminal?: NodePtyInstance;
	/** Known once it answers. */
	address?: string;
}

let server: DevelopmentServer | null = null;

const commands: Record<string, string> = { npm: "npm run dev", pnpm: "pnpm dev", bun: "bun run dev" };

/**
 * Starts the project's own server and opens its page in the browser; while it runs, the page is opened again. Rejects when the
 * package manager is missing.
 */
export async function startProjectDevProcess(editor: EditorWindow): Promise<void> {
	const { projectPath, packageManager = "yarn" } = editor.state;
	if (!projectPath || (server && !server.address)) {
		return;
	}
	if (server?.address) {
		system.openUrl(server.address);
		return;
	}
	const own: DevelopmentServer = {};
	server = own;
	const folder = paths.dirname(projectPath);
	try {
		if (!(await askForTrust(folder))) {
			forget(own);
			return;
		}
		editor.layout.selectTab("console");
		const line = await editor.layout.console.progress("Starting the game / application...");
		const fail = (message: string) => {
			forget(own);
			line.setState({ error: true, message });
			toast.error(message);
		};
		if (!(await isPackageManagerAvailable(packageManager))) {
			const message = `Package manager not available. Please install ${packageManager} that is required by the project.`;
			fail(message);
			throw new Error(message);
		}
		if (server !== own) {
			line.setState({ error: true, message: "The start was cancelled." });
			return;
		}
		const command = Object.hasOwn(commands, packageManager) ? commands[packageManager]! : "yarn dev";
		const terminal = await execNodePty(command, { cwd: folder });
		if (server !== own) {
			terminal.kill();
			return;
		}
		own.terminal = terminal;
		const stopReading = readAddress(terminal, (address) => {
			own.address = address;
			const open = () => system.openUrl(address);
			const link = (
				<button type="button" className="underline" onClick={open}>
					{address}
				</button>
			);
			line.setState({ done: true, message: <>Game / application is ready at {link}</> });
			open();
		});
		terminal.onExitObservable.addOnce((code) => {
			stopReading();
			if (own.address) {
				forget(own);
			} else {
				fail(`The game / application has ended with status ${code} before it was ready. "${command}" in a terminal says why.`);
			}
		});
	} catch (error) {
		forget(own);
		throw error;
	}
}

/** Ends the server; the next request starts another. */
export function stopProjectDevProcess(): void {
	const ending = server;
	server = null;
	ending?.terminal?.kill();
}

function forget(own: DevelopmentServer) {
	if (server === own) {
		server = null;
	}
}

/** Colours, and whatever else terminals draw by. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const escapeCodes = /\u001b(?:\[[0-9;?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\))/g;

/** An address that stands at the end of the text may go on. */
const settleTime = 300;

/** More than any server says before it is ready. */
const longestOutput = 100_000;

/** Tells the first address once the output also says "ready". Both come in pieces, in any order. */
export function readAddress(terminal: Pick<NodePtyInstance, "onGetDataObservable">, onReady: (address: string) => void): () => void {
	let output = "";
	let timer: ReturnType<typeof setTimeout> | undefined;
	const stop = () => {
		clearTimeout(timer);
		terminal.onGetDataObservable.remove(observer);
	};
	const look = (isSettled: boolean) => {
		const text = output.replace(escapeCodes, "");
		const [address] = /http:\/\/localhost:\d+/.exec(text) ?? [];
		if (address && /\bready\b/i.test(text) && (isSettled || !text.endsWith(address))) {
			stop();
			onReady(address);
		}
	};
	const observer = terminal.onGetDataObservable.add((piece) => {
		output = (output + piece).slice(-longestOutput);
		clearTimeout(timer);
		timer = setTimeout(() => look(true), settleTime);
		look(false);
	});
	return stop;
}
