import { type Terminal, terminals } from "desktop-shell/page";
import { Observable } from "korvale/observable";
import { tryGetTerminalFromLocalStorage } from "./local-storage.ts";
import { isWindows } from "./os.ts";

/** Settings of a terminal; others than these go to the terminal as they are. */
export interface NodePtyOptions {
	cwd?: string;
	env?: Record<string, string | undefined>;
	/** Added to the environment. */
	variables?: Record<string, string>;
	/** Program to run directly, without a shell. */
	file?: string;
	/** Its arguments; on Windows also one command line that is already quoted for that program. */
	args?: string[] | string;
	/** Keep the shell open for the user instead of running one command. */
	interactive?: boolean;
	cols?: number;
	rows?: number;
	name?: string;
	[setting: string]: unknown;
}

/**
 * Starts a pseudo-terminal. `command` is a fixed line for the user's shell, empty with `file` or `interactive`. Anything with a
 * path or name from outside must be started with `file` and `args`, so that no shell interprets it.
 */
export async function execNodePty(command: string, options: NodePtyOptions = {}): Promise<NodePtyInstance> {
	const id = crypto.randomUUID();
	const forcedShell = isWindows() ? (tryGetTerminalFromLocalStorage() ?? undefined) : undefined;
	const terminal = await terminals.start(command, id, options, forcedShell);
	if (!terminal) {
		throw new Error("Failed to create node-pty instance.");
	}
	return new NodePtyInstance(id, terminal);
}

const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** Where a terminal's output is shown. */
export interface OutputView {
	write(text: string | Uint8Array): void;
	/** Resolves once all that was written so far is read. */
	hasRead(): Promise<void>;
}

export class NodePtyInstance {
	/** Each piece of output, in order. */
	readonly onGetDataObservable = new Observable<string>();
	readonly onExitObservable = new Observable<number>();
	readonly onKillObservable = new Observable<void>();

	private _exitCode = -1;
	private _exited = false;
	private _view: OutputView | undefined;

	constructor(
		readonly id: string,
		private readonly _terminal: Terminal,
	) {
		_terminal.onData = (text) => {
			this._view?.write(text);
			this.onGetDataObservable.notify(text);
		};
		_terminal.onExit = (code) => {
			this._exited = true;
			this._exitCode = code;
			_terminal.onData = () => {};
			this.onExitObservable.notify(code);
		};
	}

	get exited(): boolean {
		return this._exited;
	}

	/** -1 until the program has ended. */
	get exitCode(): number {
		return this._exitCode;
	}

	/** Until it is killed. Sends raw UTF-8 in large chunks, and no more than the view can handle. */
	showIn(view: OutputView): void {
		this._view = view;
		this._terminal.onLongData = async (text) => {
			this._view?.write(text);
			if (this.onGetDataObservable.hasObservers()) {
				this.onGetDataObservable.notify(decoder.decode(text));
			}
			await this._view?.hasRead();
		};
	}

	write(text: string): void {
		if (!this._exited) {
			this._terminal.write(text);
		}
	}

	resize(columns: number, rows: number): void {
		if (!this._exited) {
			this._terminal.resize(columns, rows);
		}
	}

	/** Requests the end; the instance counts as exited once its exit code has arrived. */
	kill(): void {
		if (!this._exited) {
			this.onKillObservable.notify();
			this._view = undefined;
			this._terminal.kill();
		}
	}

	async wait(): Promise<number> {
		if (!this._exited) {
			await new Promise((resolve) => this.onExitObservable.addOnce(resolve));
		}
		return this._exitCode;
	}
}
