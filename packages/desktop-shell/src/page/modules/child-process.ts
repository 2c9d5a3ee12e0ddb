/*
 * Offers Node's functions for starting programs on top of the shell's own processes. The
 * asynchronous ones create a `ChildProcess`, which turns output and result into streams and
 * events; `execFile` gathers these for its callback, and `exec` is `execFile` with a shell. The
 * synchronous ones block the page with a single request instead. Both ways judge the exit code by
 * `failureOf`.
 */
import { EventEmitter } from "events";
import { Readable } from "readable-stream";
import type { RunOptions, RunResult } from "../../messages.ts";
import { requestAnySync } from "../link.ts";
import { processes } from "../processes.ts";
import { application } from "../system.ts";

type Callback = (error: Error | null, stdout: string, stderr: string) => void;
type Options = RunOptions & { encoding?: string };

/** Counts down: the ids of other processes count up. */
let lastBlockingId = 0;

class ChildProcess extends EventEmitter {
	/**
	 * There is nothing to fetch on demand: output is pushed as it arrives.
	 */
	readonly stdout = new Readable({ read() {} });
	readonly stderr = new Readable({ read() {} });
	readonly kill: () => void;
	exitCode: number | null = null;

	constructor(program: string, args: string[], options: Options) {
		super();
		// `onOutput` comes after the caller's options, so that they can't replace it. `stream` is
		// the name of the property that gets the text.
		const { result, kill } = processes.run(program, args, { ...options, onOutput: (text, stream) => this[stream].push(text) });
		this.kill = kill;
		result.then(
			({ code }) => {
				// Set before the events, so that their listeners can read it. Pushing null ends a
				// stream.
				this.exitCode = code;
				this.stdout.push(null);
				this.stderr.push(null);
				this.emit("exit", code, null);
				this.emit("close", code, null);
			},
			(error) => this.emit("error", error),
		);
	}
}

function failureOf(program: string, { code, stdout, stderr }: RunResult): Error | null {
	// The exit code is given under both names, because Node's asynchronous errors have `code` and
	// its synchronous ones `status`.
	return code === 0 ? null : Object.assign(new Error(`Command failed: ${program}\n${stderr}`), { code, status: code, stdout, stderr });
}

/** Arguments and options may both be left out. */
function sort(rest: unknown[]): { args: string[]; options: Options; callback?: Callback } {
	// Values are told apart by type, not position: for a lone callback, `args` is [] and `options`
	// is {}.
	return {
		args: rest.find(Array.isArray) ?? [],
		options: (rest.find((value) => typeof value === "object" && value !== null && !Array.isArray(value)) as Options) ?? {},
		callback: rest.find((value) => typeof value === "function") as Callback | undefined,
	};
}

function execFile(program: string, ...rest: unknown[]): ChildProcess {
	const { args, options, callback } = sort(rest);
	const child = new ChildProcess(program, args, options);
	const texts = { stdout: "", stderr: "" };
	child.stdout.on("data", (text) => (texts.stdout += text));
	child.stderr.on("data", (text) => (texts.stderr += text));
	// An `EventEmitter` throws when "error" has no listener, so this one is added even without a
	// callback. A failed start emits no "close", so the callback isn't called twice.
	child.on("error", (error: Error) => callback?.(error, "", ""));
	child.on("close", (code: number) => callback?.(failureOf(program, { code, ...texts }), texts.stdout, texts.stderr));
	return child;
}

function spawnSync(program: string, ...rest: unknown[]) {
	const { args, options } = sort(rest);
	try {
		// The first id is -1, the next -2.
		const result = requestAnySync("processes.run", [--lastBlockingId, program, args, options, false]) as RunResult;
		return { ...result, status: result.code, error: undefined };
	} catch (error) {
		// As in Node, a failure to run is returned in `error` with a null status, not thrown.
		return { code: 127, status: null, stdout: "", stderr: "", error: error as Error };
	}
}

function execFileSync(program: string, ...rest: unknown[]): string {
	const { error, ...result } = spawnSync(program, ...rest);
	// `error` goes first: with its code 127, `failureOf` would otherwise hide the cause behind a
	// general message.
	const failure = error ?? failureOf(program, result);
	if (failure) {
		throw failure;
	}
	return result.stdout;
}

/** A command line for the system's shell: the caller's own text, as in Node. */
const shellOf = (command: string): [string, string[]] =>
	application.platform === "win32" ? ["cmd.exe", ["/d", "/s", "/c", command]] : ["/bin/sh", ["-c", command]];

/** `promisify(exec)` gives both outputs, while other functions have one result. */
const withPromise = <T extends (program: string, ...rest: unknown[]) => ChildProcess>(run: T): T =>
	Object.assign(run, {
		// `Symbol.for` gives the same symbol everywhere, so any `promisify` that follows Node's
		// convention finds this function.
		[Symbol.for("nodejs.util.promisify.custom")]: (program: string, ...rest: unknown[]) =>
			new Promise((resolve, reject) => {
				const done: Callback = (error, stdout, stderr) => (error ? reject(error) : resolve({ stdout, stderr }));
				run(program, ...rest, done);
			}),
	});

export const childProcess = {
	// Output is only available through the streams here; a function among the arguments is
	// ignored.
	spawn: (program: string, ...rest: unknown[]) => new ChildProcess(program, sort(rest).args, sort(rest).options),
	spawnSync,
	execFile: withPromise(execFile),
	execFileSync,
	exec: withPromise((command, ...rest) => execFile(...shellOf(command), ...rest)),
	execSync: (command: string, ...rest: unknown[]) => execFileSync(...shellOf(command), ...rest),
};
