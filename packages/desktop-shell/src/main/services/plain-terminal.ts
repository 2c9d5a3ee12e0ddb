import { spawn } from "node:child_process";
import { toSpawn } from "./batch-files.ts";

/** The parts of a process that a terminal needs. */
export interface TerminalProcess {
	readonly pid: number;
	write(text: string): void;
	resize(columns: number, rows: number): void;
	kill(): void;
	pause(): void;
	resume(): void;
	onData(listener: (text: string) => void): unknown;
	onExit(listener: (end: { exitCode: number }) => void): unknown;
}

/**
 * Runs single commands over pipes when the native module for terminals is missing. Without this, the editor could neither look
 * for Node.js nor install a project's packages.
 */
export function startWithoutTerminal(program: string, args: string[], cwd: string, env: NodeJS.ProcessEnv): TerminalProcess {
	const [file, fileArguments, fileOptions] = toSpawn(program, args);
	const child = spawn(file, fileArguments, { ...fileOptions, cwd, env, detached: process.platform !== "win32", windowsHide: true });
	child.stdin.on("error", () => {}); // it has ended before it has read everything
	const streams = [child.stdout.setEncoding("utf8"), child.stderr.setEncoding("utf8")];
	const failed = new Promise<number>((resolve) => child.once("error", () => resolve(127)));
	const closed = new Promise<number>((resolve) => child.once("close", (code) => resolve(code ?? 1)));
	return {
		pid: child.pid ?? -1,
		// A terminal would convert the Enter key's "\r" to a line end, but a pipe doesn't.
		write: (text) => void child.stdin.write(text.replaceAll("\r", "\n")),
		resize() {},
		kill: () => void child.kill(),
		pause: () => void streams.map((stream) => stream.pause()),
		resume: () => void streams.map((stream) => stream.resume()),
		onData(listener) {
			child.once("error", ({ code, message }: NodeJS.ErrnoException) =>
				listener(code === "ENOENT" ? `The program "${program}" was not found.\n` : `${message}\n`),
			);
			return streams.map((stream) => stream.on("data", listener));
		},
		onExit: (listener) => Promise.race([failed, closed]).then((exitCode) => listener({ exitCode })),
	};
}
