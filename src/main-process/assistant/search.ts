import { existsSync, readdirSync } from "node:fs";
import { access, constants, stat } from "node:fs/promises";
import { homedir } from "node:os";
import type { Agent, AgentExecutable, SearchPaths } from "../../tools/agents/agent.ts";
import { type ReadOptions, readOutput } from "../read-output.ts";

/** Milliseconds for which the programs below may run. */
type Asking = Omit<ReadOptions, "timeout">;

const getSearchPaths = (): SearchPaths => ({
	platform: process.platform,
	home: homedir(),
	env: process.env,
	list: (folder) => (existsSync(folder) ? readdirSync(folder) : []),
});

/** The program's path in the output of the look-up. */
export function parseCommandLookupOutput(output: string, platform: string, command: string, home = homedir()): string | null {
	const lines = output.split(/\r?\n/).map((line) => line.trim());
	if (platform === "win32") {
		const paths = lines.filter((line) => /^[a-z]:\\/i.test(line));
		return paths.find((path) => /\.exe$/i.test(path)) ?? paths.find((path) => /\.(cmd|bat)$/i.test(path)) ?? null;
	}
	// Shells may print a greeting first, and an alias is shown as its definition.
	for (const line of lines.reverse()) {
		const path = [...line.matchAll(/~?\/[^\s'"]*/g)].map(([path]) => path).find((path) => path.includes(command));
		if (path) {
			return path.replace(/^~/, () => home);
		}
	}
	return null;
}

async function findInPath(command: string, asking: Asking): Promise<string | null> {
	const isWindows = process.platform === "win32";
	const output = isWindows
		? await readOutput("where.exe", [command], { ...asking, timeout: 5000 })
		: // An application that is started from the desktop lacks the search path of the user's terminal.
			await readOutput(process.env.SHELL || "/bin/zsh", ["-ilc", `command -v ${command}`], { ...asking, timeout: 8000 });
	return output === null ? null : parseCommandLookupOutput(output, process.platform, command);
}

/** False if the path doesn't exist, is not a program, or is a circular link. */
async function canRun(path: string): Promise<boolean> {
	try {
		await access(path, constants.X_OK); // on Windows, existing is enough
		return (await stat(path)).isFile();
	} catch {
		return false;
	}
}

/** A program that the user has chosen is never replaced by another one. */
export async function findExecutable(
	agent: Agent,
	customPath: string | null,
	asking: Asking = {},
	environment = getSearchPaths(),
): Promise<AgentExecutable | null> {
	const tried = new Set<string>();
	const attempt = async (path: string | null, source: AgentExecutable["source"]): Promise<AgentExecutable | null> => {
		if (!path || tried.has(path)) {
			return null;
		}
		tried.add(path);
		const output = (await canRun(path)) ? await readOutput(path, ["--version"], { ...asking, timeout: 15_000 }) : null;
		const version = output === null ? null : agent.parseVersion(output);
		return version === null ? null : { path, source, version };
	};
	if (customPath) {
		return attempt(customPath, "custom");
	}
	let found = await attempt(await findInPath(agent.command, asking), "path");
	for (const { path, source } of found ? [] : agent.getCandidates(environment)) {
		found = await attempt(path, source);
		if (found) {
			break;
		}
	}
	return found;
}
