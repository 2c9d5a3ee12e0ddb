import { delimiter } from "node:path";
import { readOutput } from "./read-output.ts";

const mark = "korvale-search-path:";

/**
 * An application that is started from the desktop lacks what the user's shell adds to the search path: version managers of
 * Node.js, package managers, coding agents. Existing entries stay first.
 */
export async function completeSearchPath(environment: NodeJS.ProcessEnv = process.env): Promise<void> {
	// An application that is started in a terminal has all of that already.
	if (process.platform === "win32" || !environment.SHELL || environment.TERM) {
		return;
	}
	const output = await readOutput(environment.SHELL, ["-ilc", `printf '%s' "${mark}$PATH"`], { timeout: 10_000, env: environment });
	const found = output?.split(mark)[1]?.split(delimiter) ?? [];
	environment.PATH = [...new Set([...(environment.PATH?.split(delimiter) ?? []), ...found])].filter(Boolean).join(delimiter);
}
