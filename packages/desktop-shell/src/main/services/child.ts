/*
 * Starts a program, collects what it prints, and settles one promise when it is over. From its
 * start to its end the process is registered with the reaper, which also does the killing, for a
 * timeout as well as for an owner that calls end().
 */
import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import type { ProcessReaper } from "../process-reaper.ts";
import type { PageResource } from "../windows/page.ts";
import { toSpawn } from "./batch-files.ts";

export interface ChildResult {
	code: number;
	stdout: string;
	stderr: string;
}

/** Runs a program with a list of arguments, without a shell. It ends with its owner. */
export class Child implements PageResource {
	readonly result: Promise<ChildResult>;
	private readonly process: ChildProcess;

	constructor(
		private readonly reaper: ProcessReaper,
		program: string,
		args: string[],
		options: SpawnOptions & { input?: string; timeout?: number; onOutput?: (text: string, stream: "stdout" | "stderr") => void } = {},
	) {
		const { input, timeout, onOutput, ...rest } = options;
		const [file, fileArguments, fileOptions] = toSpawn(program, args);
		// The caller's options can replace those for batch files, but not the pipes, which the
		// code below relies on.
		this.process = spawn(file, fileArguments, { ...fileOptions, ...rest, stdio: ["pipe", "pipe", "pipe"], windowsHide: true });
		const { pid, stdin, stdout, stderr } = this.process;
		// There is no id when the start failed; the "error" event then rejects the result.
		if (pid) {
			reaper.watch(pid);
		}
		const texts = { stdout: "", stderr: "" };
		for (const [name, stream] of [
			["stdout", stdout],
			["stderr", stderr],
		] as const) {
			stream?.setEncoding("utf8").on("data", (text: string) => {
				texts[name] += text;
				onOutput?.(text, name);
			});
		}
		// A program that reads no input may have ended before the input was written.
		stdin?.on("error", () => {});
		// Closed even without input, or a program that reads to the end would wait forever.
		stdin?.end(input ?? "");
		const late = timeout ? setTimeout(() => this.end(), timeout) : undefined;
		this.result = new Promise((resolve, reject) => {
			this.process.once("error", reject);
			// Comes after both outputs are closed, so the texts are complete. A killed program has
			// no code and gets the one shells use: 128 + 9 = 137 for SIGKILL, else 128 + 15 = 143.
			this.process.once("close", (code, signal) => {
				resolve({ code: code ?? (signal === "SIGKILL" ? 137 : 143), ...texts });
			});
		});
		// The catch belongs to this chain alone; whoever awaits the result still sees the error.
		this.result
			.catch(() => {})
			.finally(() => {
				clearTimeout(late);
				if (pid) {
					reaper.forget(pid);
				}
			});
	}

	/** The process id. */
	get id(): number | undefined {
		return this.process.pid;
	}

	get hasEnded(): boolean {
		return this.process.exitCode !== null || this.process.signalCode !== null;
	}

	end(): void {
		// The system may have given the id of an ended process to another one.
		if (this.id && !this.hasEnded) {
			this.reaper.endFamily(this.id);
		}
	}
}
