import { type ChildProcess, spawn } from "node:child_process";

/**
 * A small process that outlives this one by a second: it ends what the main process started, also when that was killed.
 * Ending means the whole family: a shell's development server does not stay behind.
 */
export class ProcessReaper {
	/** Starts with the first process to watch. */
	private process: ChildProcess | undefined;

	/** `program`: the built `reaper-program.ts`. */
	constructor(private readonly program: string) {}

	private start(): ChildProcess {
		const reaper = spawn(process.execPath, [this.program], {
			stdio: ["pipe", "ignore", "ignore"],
			// A Ctrl+C in the terminal that the application was started from is not for it.
			detached: process.platform !== "win32",
			windowsHide: true,
		});
		reaper.unref();
		reaper.on("error", (error) => console.error("The reaper of child processes could not start.", error));
		reaper.stdin?.on("error", () => {});
		(reaper.stdin as unknown as { unref?: () => void }).unref?.();
		return reaper;
	}

	watch(id: number): void {
		this.tell(`+${id}`);
	}

	/** It sees the end of the main process itself, and has things to put in order first. */
	watchPatiently(id: number): void {
		this.tell(`~${id}`);
	}

	/** It ended by itself. */
	forget(id: number): void {
		this.tell(`-${id}`);
	}

	endFamily(id: number): void {
		this.tell(`!${id}`);
	}

	/** Nothing more to watch; whatever is still there goes. */
	end(): void {
		this.process?.stdin?.end();
	}

	private tell(line: string): void {
		this.process ??= this.start();
		if (this.process.stdin?.writable) {
			this.process.stdin.write(`${line}\n`);
		}
	}
}
