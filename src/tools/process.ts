import { application, paths, processes } from "desktop-shell/page";
import { execNodePty } from "./node-pty.ts";
import { isDarwin } from "./os.ts";
import { getLastLines } from "./server-output.ts";

export { getFilePathArgument } from "./command-line.ts";

// What the probes below have found in this window. A flag that is true stays true.
export let nodeJSAvailable = false;
export let visualStudioCodeAvailable = false;
export let packageManagerAvailable = false;

let searchPath: Promise<string | undefined> | undefined;

/** On macOS an application started from the desktop lacks the user's search path. */
async function readDarwinSearchPath(): Promise<string | undefined> {
	try {
		const { stdout } = await processes.run("/usr/libexec/path_helper", ["-s"]).result;
		return /PATH="([^"]*)"/.exec(stdout)?.[1];
	} catch (error) {
		console.error("The search path could not be read.", error);
		return undefined;
	}
}

interface ExecuteOptions {
	signal?: AbortSignal | undefined;
	onOutput?(text: string, stream: "stdout" | "stderr"): void;
}

/**
 * Runs a program with its arguments, without a shell, and to its end. Rejects when it can't start, is cut off by the signal, or ends
 * with any status but 0; then with the last lines that it printed.
 */
export async function executeAsync(program: string, args: string[] = [], { signal, onOutput }: ExecuteOptions = {}): Promise<void> {
	searchPath ??= isDarwin() ? readDarwinSearchPath() : Promise.resolve(undefined);
	const PATH = await searchPath;
	signal?.throwIfAborted();
	const environment = PATH ? { env: { ...definedEnvironment(), PATH } } : {};
	const run = processes.run(program, args, { ...environment, ...(onOutput && { onOutput }) });
	signal?.addEventListener("abort", run.kill);
	const { code, stdout, stderr } = await run.result.finally(() => signal?.removeEventListener("abort", run.kill));
	signal?.throwIfAborted();
	if (!onOutput) {
		console.log([program, ...args].join(" "), stdout, stderr);
	}
	if (code !== 0) {
		throw new ProgramFailure(program, code, stderr.trim() ? stderr : stdout);
	}
}

export class ProgramFailure extends Error {
	constructor(program: string, status: number, output: string) {
		super([`"${paths.basename(program)}" ended with status ${status}`, getLastLines(output)].filter(Boolean).join(":\n"));
	}
}

function definedEnvironment(): Record<string, string> {
	return Object.fromEntries(Object.entries(application.env).filter((entry): entry is [string, string] => entry[1] !== undefined));
}

const notFound = 127;

/** Shows a file or folder in the user's code editor. The path is one argument, whatever its name holds: no shell reads it. */
export async function openInCode(path: string): Promise<void> {
	const status = await (await execNodePty("", { file: "code", args: [path] })).wait();
	if (status !== 0) {
		throw new Error(status === notFound ? 'install it together with its command "code".' : `"code" ended with status ${status}.`);
	}
}

async function succeeds(command: string): Promise<boolean> {
	try {
		return (await (await execNodePty(command)).wait()) === 0;
	} catch {
		return false;
	}
}

export async function checkNodeJSAvailable(): Promise<void> {
	nodeJSAvailable = (await succeeds("node --version")) || nodeJSAvailable;
}

export async function checkVisualStudioCodeAvailable(): Promise<void> {
	visualStudioCodeAvailable = (await succeeds("code --version")) || visualStudioCodeAvailable;
}

const versionCommands: Record<string, string> = { npm: "npm -v", pnpm: "pnpm -v", bun: "bun -v" };

export function isPackageManagerAvailable(packageManager?: string): Promise<boolean> {
	const known = packageManager !== undefined && Object.hasOwn(versionCommands, packageManager);
	return succeeds(known ? versionCommands[packageManager]! : "yarn -v");
}

/** Once one manager has answered, it is not asked again, whichever it was. */
export async function checkPackageManagerAvailable(packageManager?: string): Promise<void> {
	if (!packageManagerAvailable) {
		packageManagerAvailable = await isPackageManagerAvailable(packageManager);
	}
}
