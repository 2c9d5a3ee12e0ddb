import { type ChildProcess, spawn } from "node:child_process";
import { homedir } from "node:os";
import { toSpawn } from "desktop-shell/main";
import { runAsScriptSwitch } from "desktop-shell/run-as-script";

const isWindows = process.platform === "win32";

/** Ends a process and everything that it has started. */
function endFamily({ pid }: ChildProcess): void {
	try {
		process.kill(isWindows ? pid! : -pid!, "SIGKILL"); // it has an id, because it was started
	} catch {
		// It has just ended by itself.
	}
}

export interface ReadOptions {
	/** Milliseconds. */
	timeout: number;
	env?: NodeJS.ProcessEnv;
	/** Aborts when the output is no longer needed. */
	signal?: AbortSignal;
	/** Called with the process id, to end the process if this one is killed. Returns a function that stops watching it. */
	watch?: (id: number) => () => void;
}

const maxOutput = 1024 * 1024;
/** Milliseconds to wait for remaining output after the program has ended. */
const lastOutput = 200;

/** What a program prints; null when it fails, takes too long or is aborted. */
export function readOutput(program: string, args: string[], options: ReadOptions): Promise<string | null> {
	const { timeout, signal, watch } = options;
	if (signal?.aborted) {
		return Promise.resolve(null);
	}
	const { [runAsScriptSwitch]: _, ...env } = options.env ?? process.env;
	const [file, fileArguments, fileOptions] = toSpawn(program, args);
	return new Promise((resolve) => {
		const child = spawn(file, fileArguments, {
			...fileOptions,
			env,
			// Programs read configuration from their working folder, and the application may have been started in an untrusted
			// project.
			cwd: homedir(),
			// In a session of its own: an interactive shell would take over the terminal in which the application was started.
			detached: !isWindows,
			windowsHide: true,
			stdio: ["ignore", "pipe", "ignore"],
		});
		const forget = child.pid ? watch?.(child.pid) : undefined;
		let output = "";
		let hasFinished = false;
		const finish = (result: string | null) => {
			if (hasFinished) {
				return; // a process that was given up on still reports its end
			}
			hasFinished = true;
			clearTimeout(late);
			signal?.removeEventListener("abort", giveUp);
			forget?.();
			child.stdout.destroy();
			resolve(result);
		};
		const giveUp = () => {
			endFamily(child);
			finish(null);
		};
		const late = setTimeout(giveUp, timeout);
		signal?.addEventListener("abort", giveUp);
		child.stdout.setEncoding("utf8").on("data", (text: string) => {
			output += text;
			if (output.length > maxOutput) {
				giveUp();
			}
		});
		child.once("error", () => finish(null));
		child.once("exit", (code) => {
			const end = () => finish(code === 0 ? output : null);
			child.once("close", end);
			// Background processes of a shell may keep its output open.
			setTimeout(end, lastOutput);
		});
	});
}
