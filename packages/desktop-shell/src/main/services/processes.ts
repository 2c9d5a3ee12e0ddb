/*
 * Runs programs for pages. Each child belongs to its page under the id that the page chose, so a
 * later request can find and end it, until its result has come.
 */
import type { ProcessReaper } from "../process-reaper.ts";
import { Child } from "./child.ts";
import { findCommand } from "./find-program.ts";
import type { HandlersOf } from "./handlers.ts";

export function createProcesses(reaper: ProcessReaper): HandlersOf<"processes"> {
	return {
		"processes.run": async ({ page, window: { fileAccess } }, id, program, args, options, reportOutput) => {
			const { timeout, input } = options;
			const cwd = fileAccess.resolveToRun(options.cwd);
			const { path: found, env } = findCommand(program, options.env ?? process.env);
			// Only a bare name is refused here; a path with a slash goes on to `Child` even when
			// it wasn't found.
			if (!found && !program.includes("/")) {
				throw Object.assign(new Error(`${program} was not found.`), { code: "ENOENT" });
			}
			const child = new Child(reaper, found ?? program, args, {
				cwd,
				env,
				timeout,
				input,
				onOutput: reportOutput ? (text, stream) => page.tell("processes.output", id, text, stream) : undefined,
			});
			// Registered before the wait, or `processes.kill` could not find it while it runs.
			page.own(id, child);
			try {
				return await child.result;
			} finally {
				page.release(Child, id);
			}
		},
		"processes.kill": ({ page }, id) => page.find(Child, id)?.end(),
	};
}
