import { spawnSync } from "node:child_process";
import type { TerminalProcess } from "./plain-terminal.ts";

/** Ctrl+S, which many press out of habit, to save. */
const stopKey = "\x13";

/**
 * On Linux, that key stops all output of a terminal until the next one, and the servers that run there with it. Programs that use it
 * themselves, such as vi, have switched that off.
 */
export function wouldStopOutput(terminal: TerminalProcess, text: string): boolean {
	const { ptsName } = terminal as { ptsName?: string }; // missing in the module's types
	if (text !== stopKey || process.platform !== "linux" || !ptsName) {
		return false;
	}
	const { stdout } = spawnSync("stty", ["-F", ptsName, "-a"], { encoding: "utf8" });
	return /(?<!-)\bixon\b/.test(stdout ?? "");
}
