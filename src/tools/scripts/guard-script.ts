import { currentWindow, paths } from "desktop-shell/page";
import { projectConfiguration } from "../project-configuration.ts";
import { reasonOf } from "../reason.ts";
import { wait } from "../tools.ts";
import { GameSources } from "./game-sources.ts";

/** Seconds for which code from outside may block the window. */
const maxBlockedSeconds = 60;

/**
 * Runs code from outside until it ends, blocks the window for too long, or is cancelled: with the window, all unsaved work would be
 * lost.
 */
export async function guardScript<T>(work: () => T, signal?: AbortSignal): Promise<Awaited<T>> {
	let stopWatching = () => {};
	const ended = new Promise<never>((_, reject) => {
		const fail = () =>
			reject(new Error(`The script held the editor up for ${maxBlockedSeconds} seconds without a pause, so it was ended.`));
		const stopEndingLoops = currentWindow.endLoops(fail, maxBlockedSeconds);
		const breakOff = () => reject(signal?.reason);
		signal?.addEventListener("abort", breakOff);
		stopWatching = () => {
			stopEndingLoops();
			signal?.removeEventListener("abort", breakOff);
		};
	});
	try {
		// In a task of its own, which is dropped when the script is cancelled.
		const done = wait(0).then(() => {
			signal?.throwIfAborted();
			return work();
		});
		return await Promise.race([ended, done]);
	} finally {
		stopWatching();
	}
}

/** The same until `work` returns. What it promises may wait for the user, or take minutes without blocking anything. */
export async function guardStart<T>(work: () => T): Promise<Awaited<T>> {
	const { result } = await guardScript(() => ({ result: work() }));
	return await result;
}

/** An error of a compiled script, with the line of the source in which it began. */
export function nameLine(compiled: string, error: unknown): Error {
	const location = new GameSources(paths.dirname(projectConfiguration.path!), compiled).findStart(error); // only projects have scripts
	return new Error(location ? `${reasonOf(error)} (${location})` : reasonOf(error));
}
