import { type ChildProcess, spawn } from "node:child_process";
import { dirname } from "node:path";

/**
 * A small process that outlives this one by a second, and ends everything that the main process has started, even if that was
 * killed. It also ends the children of those processes, so that a shell's development server doesn't keep running.
 */
export class ProcessReaper {
	/** Starts with the first process to watch. */
	private process: ChildProcess | undefined;

	/** `program`: the compiled `reaper-program.ts`. */
	constructor(private readonly program: string) {}

	private start(): ChildProcess {
		const reaper = spawn(process.execPath, [this.program], {
			// Windows looks for programs in the working folder first. This process's own may be a stranger's.
			cwd: dirname(this.program),
			stdio: ["pipe", "ignore", "ignore"],
			// A Ctrl+C in the terminal in which the application was started must not end it.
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

	/** It detects the end of the main process by itself, and then has work to do. */
	watchPatiently(id: number): void {
		this.tell(`~${id}`);
	}

	/** The process has ended by itself. */
	forget(id: number): void {
		this.tell(`-${id}`);
	}

	endFamily(id: number): void {
		this.tell(`!${id}`);
	}

	/** Ends all watched processes that are still running. */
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
