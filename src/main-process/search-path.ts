import { execFile } from "node:child_process";
import { homedir } from "node:os";
import { delimiter } from "node:path";

const mark = "korvale-search-path:";

/**
 * An application started from the desktop lacks what the user's shell adds to the search path: version managers of
 * Node.js, package managers, coding agents. What is on the path already stays first.
 */
export function completeSearchPath(environment: NodeJS.ProcessEnv = process.env): Promise<void> {
	// Started in a terminal, it has all of that already.
	if (process.platform === "win32" || !environment.SHELL || environment.TERM) {
		return Promise.resolve();
	}
	return new Promise((resolve) => {
		// A session of its own: an interactive shell would take the terminal that the application was started in.
		// Shells heed what lies in their folder, and the application may have been started in a stranger's project.
		const options = { timeout: 10_000, env: environment, cwd: homedir(), detached: true };
		const child = execFile(environment.SHELL!, ["-ilc", `printf '%s' "${mark}$PATH"`], options, (_error, stdout) => {
			const found = stdout.split(mark)[1]?.split(delimiter) ?? [];
			environment.PATH = [...new Set([...(environment.PATH?.split(delimiter) ?? []), ...found])].filter(Boolean).join(delimiter);
			resolve();
		});
		child.stdin?.end();
	});
}
