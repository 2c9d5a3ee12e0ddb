import { type ChildProcess, spawn } from "node:child_process";
import { homedir } from "node:os";
import { runAsScriptSwitch } from "desktop-shell/run-as-script";

const isWindows = process.platform === "win32";
const isBatchFile = (program: string) => isWindows && /\.(cmd|bat)$/i.test(program);

/** The whole argument text of Windows' interpreter for a batch file. The arguments hold no double quotes. */
export const getWindowsBatchCommandLine = (file: string, args: readonly string[]): string =>
	`/d /s /c ""${file}" ${args.map((argument) => `"${argument}"`).join(" ")}"`;

/** How a program is started, also one that needs the interpreter. */
export const toCommand = (program: string, args: string[]): { file: string; args: string[] | string } =>
	isBatchFile(program)
		? { file: process.env.COMSPEC || "cmd.exe", args: getWindowsBatchCommandLine(program, args) }
		: { file: program, args };

/** With all that it has started. */
function endFamily({ pid }: ChildProcess): void {
	try {
		process.kill(isWindows ? pid! : -pid!, "SIGKILL"); // it has been started
	} catch {
		// It has just ended.
	}
}

export interface ReadOptions {
	/** Milliseconds. */
	timeout: number;
	env?: NodeJS.ProcessEnv;
	/** Nobody wants to know any more. */
	signal?: AbortSignal;
	/** Ends the process with this one, should this one be killed. Returns a function to forget it. */
	watch?: (id: number) => () => void;
}

const maxOutput = 1024 * 1024;
/** Milliseconds that the last output may take to arrive. */
const lastOutput = 200;

/** What a program prints; null when it fails, takes too long or isn't wanted any more. */
export function readOutput(program: string, args: string[], options: ReadOptions): Promise<string | null> {
	const { timeout, signal, watch } = options;
	if (signal?.aborted) {
		return Promise.resolve(null);
	}
	const { [runAsScriptSwitch]: _, ...env } = options.env ?? process.env;
	const command = toCommand(program, args);
	return new Promise((resolve) => {
		const child = spawn(command.file, [command.args].flat(), {
			env,
			// Programs heed what lies in their folder, and the application may have been started in a stranger's project.
			cwd: homedir(),
			// A session of its own: an interactive shell would take the terminal that the application was started in.
			detached: !isWindows,
			windowsHide: true,
			windowsVerbatimArguments: typeof command.args === "string",
			stdio: ["ignore", "pipe", "ignore"],
		});
		const forget = child.pid ? watch?.(child.pid) : undefined;
		let output = "";
		let hasFinished = false;
		const finish = (result: string | null) => {
			if (hasFinished) {
				return; // one that was given up still tells of its end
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
			// What a shell leaves running in the background may hold on to the output.
			setTimeout(end, lastOutput);
		});
	});
}
