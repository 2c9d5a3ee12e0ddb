import { on, onConnectionLost, request, requestFromWorker, send } from "./link.ts";

export interface Terminal {
	onData: (text: string) => void;
	onExit: (code: number) => void;
	/**
	 * Receives long output as UTF-8. The next output waits until the promise resolves, because programs can print faster than it
	 * is processed.
	 */
	onLongData?: (text: Uint8Array) => Promise<void>;
	write(text: string): void;
	resize(columns: number, rows: number): void;
	kill(): void;
}

const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** Keeps output until there is a listener. */
class PageTerminal implements Terminal {
	onLongData?: (text: Uint8Array) => Promise<void>;
	private early: string[] = [];
	private exitCode: number | undefined;
	private dataListener: ((text: string) => void) | undefined;
	private exitListener: ((code: number) => void) | undefined;

	constructor(private readonly id: string) {}

	get onData(): (text: string) => void {
		return this.dataListener ?? (() => {});
	}

	set onData(listener: (text: string) => void) {
		this.dataListener = listener;
		for (const text of this.early.splice(0)) {
			listener(text);
		}
	}

	get onExit(): (code: number) => void {
		return this.exitListener ?? (() => {});
	}

	set onExit(listener: (code: number) => void) {
		this.exitListener = listener;
		if (this.exitCode !== undefined) {
			listener(this.exitCode);
		}
	}

	receive(text: string): void {
		if (this.dataListener) {
			this.dataListener(text);
		} else {
			this.early.push(text);
		}
	}

	/** Long output is fetched. The next piece is already requested while one is being processed. */
	async fetchOutput(): Promise<void> {
		const fetchNext = () => requestFromWorker("terminals.read", this.id);
		try {
			let text = await fetchNext();
			let hasReadLast: Promise<void> | undefined;
			while (text.length > 0) {
				const hasRead = this.receiveLong(text);
				[text] = await Promise.all([fetchNext(), hasReadLast]);
				hasReadLast = hasRead;
			}
		} catch (error) {
			console.error("The output of a terminal could not be read.", error);
		}
	}

	private receiveLong(text: Uint8Array): Promise<void> | undefined {
		if (this.onLongData) {
			return this.onLongData(text);
		}
		this.receive(decoder.decode(text));
	}

	end(code: number): void {
		this.exitCode = code;
		this.exitListener?.(code);
	}

	write(text: string): void {
		send("terminals.write", this.id, text);
	}

	resize(columns: number, rows: number): void {
		send("terminals.resize", this.id, columns, rows);
	}

	kill(): void {
		send("terminals.kill", this.id);
	}
}

const running = new Map<string, PageTerminal>();

on("terminals.data", (id, text) => running.get(id)?.receive(text));
on("terminals.more", (id) => void running.get(id)?.fetchOutput());
on("terminals.exit", (id, code) => end(id, code));
onConnectionLost(() => {
	for (const id of running.keys()) {
		end(id, -1);
	}
});

function end(id: string, code: number): void {
	const terminal = running.get(id);
	running.delete(id);
	terminal?.end(code);
}

export const terminals = {
	/**
	 * Resolves with null when no terminal could be started. `command` is typed into the user's shell, unless `options.file` is
	 * the program to run.
	 */
	async start(command: string, id: string, options: Record<string, unknown> = {}, forcedShell?: string): Promise<Terminal | null> {
		const terminal = new PageTerminal(id);
		running.set(id, terminal);
		try {
			if (await request("terminals.start", id, command, options, forcedShell)) {
				return terminal;
			}
		} catch (error) {
			console.error("A terminal could not be started.", error);
		}
		running.delete(id);
		return null;
	},
};
