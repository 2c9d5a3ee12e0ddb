import { fork } from "node:child_process";
import { renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { changeText } from "../../packages/desktop-shell/src/main/services/write-file.ts";
import type { RunOptions, RunResult } from "../../packages/desktop-shell/src/messages.ts";
import { createFiles, fileAccess, provideLocks } from "../../packages/desktop-shell/src/node.ts";
import type { ShellWorker } from "../../packages/desktop-shell/src/page/workers.ts";
import { type RewriteRequest, rewriteFiles } from "../../src/project/moves/rewrite/rewrite-files.ts";

// Stands in for "desktop-shell/page" where code that works on files runs without a window:
//
//     vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
//
// The operations are the shell's own, on the real disk. A test can end them all from a certain one on, as a crash does.

export { digests, images, paths } from "../../packages/desktop-shell/src/node.ts";

await fileAccess.choose(["/"]);

/** Operations under way, and how many of them will never end. */
const running = new Set<Promise<unknown>>();
let stopped = 0;

/** What the tests look at and steer. */
export const shell = {
	/** Where "the trash" is: a folder. Null refuses everything. */
	trash: null as string | null,
	/** Operations that change the disk so far. */
	changes: 0,
	/** From this change on nothing reaches the disk any more. */
	endsAtChange: Number.POSITIVE_INFINITY,
	/** Called before each change; throws to refuse it. */
	beforeChange: (_operation: string, _path: string): void => {},
	messages: [] as string[],
	/** Resolves when that change has come, and nothing that began before it goes on. */
	async ended(): Promise<void> {
		for (let quiet = 0; quiet < 5 && shell.endsAtChange !== Number.POSITIVE_INFINITY; ) {
			await new Promise((resolve) => setTimeout(resolve, 5));
			quiet = stopped > 0 && running.size === stopped ? quiet + 1 : 0;
		}
	},
	/** As the browser does for a window that a crash took. */
	releaseLocks: provideLocks(),
	/** The application starts again. */
	goOn() {
		shell.releaseLocks();
		shell.endsAtChange = Number.POSITIVE_INFINITY;
		running.clear();
		stopped = 0;
	},
	reset() {
		shell.goOn();
		Object.assign(shell, { trash: null, changes: 0, beforeChange: () => {}, messages: [] });
	},
};

function track<T>(result: Promise<T>): Promise<T> {
	const end = () => void running.delete(result);
	running.add(result);
	result.then(end, end);
	return result;
}

function beforeChange(operation: string, path: string): void | Promise<void> {
	shell.changes++;
	if (shell.changes >= shell.endsAtChange) {
		stopped++;
		return new Promise(() => {}); // the process is gone: nobody hears of it again
	}
	shell.beforeChange(operation, path);
}

const operations = createFiles(beforeChange);

export const files = new Proxy(operations, {
	get(_, name: keyof typeof operations) {
		const operate = operations[name] as (...args: unknown[]) => unknown;
		return (...args: unknown[]) => {
			const result = operate(...args);
			return result instanceof Promise ? track(result) : result;
		};
	},
});

export const system = {
	beep() {},
	trash(list: string[]): boolean {
		if (!shell.trash) {
			return false;
		}
		for (const path of list) {
			renameSync(path, join(shell.trash, basename(path)));
		}
		return true;
	},
};

export const application = { version: "5.5.3", processors: 2, platform: "linux", env: {} as Record<string, string>, folder: "", home: "" };
export const messages = { send: (name: string) => void shell.messages.push(name), request: async () => true, on: () => () => {} };

/** Rewrites files in this thread, where a crash can end it; other workers are the tests' own. */
function startReplacing(): ShellWorker {
	let moves: RewriteRequest["moves"] = [];
	const worker: ShellWorker = {
		onmessage: null,
		onerror: null,
		async postMessage(request) {
			const change = async (path: string, change: (text: string) => string) => {
				await beforeChange("worker.changeText", path);
				return changeText(path, change);
			};
			const access = { readText: files.readText, changeText: (...args: Parameters<typeof change>) => track(change(...args)) };
			const { isSameMoves, ...others } = request as RewriteRequest & { isSameMoves?: boolean }; // the only one that it gets
			moves = isSameMoves ? moves : others.moves;
			worker.onmessage?.({ data: await rewriteFiles({ ...others, moves }, access) });
		},
		terminate() {},
	};
	return worker;
}

export const workers = {
	start(name: string): ShellWorker {
		if (name !== "files-replace") {
			throw new Error("Tests that need other workers bring their own.");
		}
		return startReplacing();
	},
};
export const currentWindow = { setTitle() {} };
export const dialogs = { saveFile: () => "" };
/** Of git, these write files or its index. */
const writingCommands = /^(update|checkout)-index$/;

const starter = fork("tests/support/program-starter.mjs", { execArgv: [] });
starter.unref();
starter.channel!.unref();
const answers = new Map<number, (result: RunResult) => void>();
let startedPrograms = 0;
starter.on("message", ({ id, ...result }: RunResult & { id: number }) => {
	answers.get(id)!(result);
	answers.delete(id);
});

type ProgramOptions = RunOptions & { onOutput?(text: string, stream: "stdout" | "stderr"): void };

export const processes = {
	run: (program: string, args: string[], { input, env, onOutput, ...options }: ProgramOptions = {}) => {
		const run = () =>
			new Promise((resolve) => {
				const id = ++startedPrograms;
				answers.set(id, (result) => {
					onOutput?.(result.stdout, "stdout");
					onOutput?.(result.stderr, "stderr");
					resolve(result);
				});
				starter.send({
					id,
					program,
					args,
					input: input ?? "",
					options: { ...options, env: { ...process.env, ...env }, maxBuffer: 2 ** 30 },
				});
			});
		const command = args.find((argument) => writingCommands.test(argument));
		return { result: command ? track(Promise.resolve(beforeChange(command, "")).then(run)) : run() };
	},
};
export const terminals = {};
export const watchers = {};
export const archives = {};
/** What a window does beside its scene may still be writing. */
export const clean = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 20 });
