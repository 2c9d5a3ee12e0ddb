import { type ChildProcess, execFile } from "node:child_process";
import { homedir } from "node:os";
import { runAsScriptSwitch } from "../../tools/agents/agent.ts";

const isBatchFile = (program: string) => process.platform === "win32" && /\.(cmd|bat)$/i.test(program);

/** The whole argument text of Windows' interpreter for a batch file. The arguments hold no double quotes. */
export const getWindowsBatchCommandLine = (file: string, args: readonly string[]): string =>
	`/d /s /c ""${file}" ${args.map((argument) => `"${argument}"`).join(" ")}"`;

/** How a program is started, also one that needs the interpreter. */
export const toCommand = (program: string, args: string[]): { file: string; args: string[] | string } =>
	isBatchFile(program)
		? { file: process.env.COMSPEC || "cmd.exe", args: getWindowsBatchCommandLine(program, args) }
		: { file: program, args };

function killFamily(child: ChildProcess): void {
	try {
		process.kill(process.platform === "win32" ? child.pid! : -child.pid!, "SIGKILL"); // it runs
	} catch {
		// It has just ended.
	}
}

/** What a program prints; null when it fails, or takes too long. */
export function readOutput(program: string, args: string[], timeout: number): Promise<string | null> {
	const { [runAsScriptSwitch]: _, ...env } = process.env;
	const command = toCommand(program, args);
	const isLine = typeof command.args === "string";
	const list = isLine ? [command.args as string] : (command.args as string[]);
	// Programs heed what lies in their folder, and the application may have been started in a stranger's project. A session of
	// their own, for an interactive shell would take the terminal that the application was started in.
	const options = { env, cwd: homedir(), windowsHide: true, windowsVerbatimArguments: isLine, detached: process.platform !== "win32" };
	return new Promise((resolve) => {
		try {
			const child = execFile(command.file, list, options, (error, output) => {
				clearTimeout(timer);
				resolve(error ? null : String(output));
			});
			child.stdin?.end();
			const timer = setTimeout(() => {
				// With all that it has started.
				killFamily(child);
				resolve(null);
			}, timeout);
		} catch {
			resolve(null);
		}
	});
}
