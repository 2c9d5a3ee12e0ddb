/*
 * Watches files and folders for a page, and tells it about changes and errors under the id that it
 * has chosen. startWatcher picks one of three sources: the project's watcher on Windows, the plain
 * one of node:fs if only entries matter, or chokidar. Events of all three pass through `tell`,
 * which drops unwanted kinds and unifies the paths. The source is then wrapped in a Watcher, which
 * the page owns until it closes it.
 */
import { watch as watchEntries } from "node:fs";
import { isAbsolute, join, relative } from "node:path";
import type { WatchEventKind, WatchOptions } from "../../messages.ts";
import { composePath, type FileAccess, isBelow, slashes } from "../file-access.ts";
import type { PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";
import { watchInProject } from "./project-watcher.ts";

class Watcher implements PageResource {
	/**
	 * Asks only for close(), so that every source fits. What close() returns is not awaited.
	 */
	constructor(private readonly watcher: { close(): unknown }) {}

	end(): void {
		this.watcher.close();
	}
}

async function ignoreTest(
	folder: string,
	patterns: string[] = [],
	leadsOut: (path: string) => boolean,
): Promise<(path: string) => boolean> {
	const { default: picomatch } = await import("picomatch");
	// Patterns are compiled once for each watcher, as the test runs for many paths. With `dot`,
	// wildcards also match names that start with a dot.
	const matches = patterns.map((pattern) => ({ isFull: isAbsolute(pattern), match: picomatch(pattern, { dot: true }) }));
	return (path) => {
		// Only the path below the watched folder counts, not that of the folder itself.
		const inside = slashes(relative(folder, path));
		// An empty string is the watched folder itself, which must not be ignored, or nothing
		// would be watched. In /game, the pattern "*.tmp" is compared with "a.tmp", but an
		// absolute pattern with "/game/a.tmp".
		return inside !== "" && (matches.some(({ isFull, match }) => match(isFull ? slashes(path) : inside)) || leadsOut(path));
	};
}

async function startWatcher(
	path: string,
	{ recursive = false, events, ignore, settle, entriesOnly = false }: WatchOptions,
	onEvent: (kind: WatchEventKind, path: string) => void,
	onError: (error: Error) => void,
	fileAccess: FileAccess,
): Promise<{ watcher: Watcher; ready: Promise<void> }> {
	const isIgnored = await ignoreTest(path, ignore, (path) => fileAccess.leadsOut(path));
	// Without a list, all five kinds are wanted. An empty list stays empty and silences the
	// watcher.
	const wanted = new Set<string>(events ?? ["add", "addDir", "change", "unlink", "unlinkDir"]);
	const tell = (kind: WatchEventKind, changed: string) => {
		if (wanted.has(kind)) {
			onEvent(kind, slashes(composePath(changed)));
		}
	};
	const { project } = fileAccess;
	// Comes before the check of `entriesOnly`, which is therefore handed on in the options.
	if (process.platform === "win32" && project !== "" && isBelow(project, path)) {
		const options = { recursive, settle, entriesOnly };
		return { watcher: new Watcher(await watchInProject(project, path, options, isIgnored, tell, onError)), ready: Promise.resolve() };
	}
	if (entriesOnly) {
		// Each event is told as "change", whatever its type. Node may give no name; then the
		// folder itself is reported.
		const watcher = watchEntries(path, (_, name) => tell("change", join(path, name ?? "")));
		watcher.on("error", onError);
		return { watcher: new Watcher(watcher), ready: Promise.resolve() };
	}
	const { watch } = await import("chokidar");
	const watcher = watch(path, {
		ignoreInitial: true,
		depth: recursive ? undefined : 0,
		ignored: isIgnored,
		awaitWriteFinish: settle ? { stabilityThreshold: settle, pollInterval: 50 } : false,
		// Some editors save a file by replacing it. For the user, this is still the same file.
		atomic: true,
	});
	watcher.on("all", (kind, changed) => tell(kind as WatchEventKind, changed));
	watcher.on("error", (error) => onError(error instanceof Error ? error : new Error(String(error))));
	// An error before the first scan is complete also resolves this, otherwise the page's request
	// could wait forever. The error itself reaches the page through onError.
	return { watcher: new Watcher(watcher), ready: new Promise((resolve) => watcher.once("ready", resolve).once("error", () => resolve())) };
}

export const watchers: HandlersOf<"watchers"> = {
	"watchers.start": async ({ page, window: { fileAccess } }, id, path, options) => {
		if (options.entriesOnly) {
			await fileAccess.mayRead(path);
		}
		const { watcher, ready } = await startWatcher(
			path,
			options,
			(kind, changed) => page.tell("watchers.event", id, kind, changed),
			(error) => page.tell("watchers.error", id, error),
			fileAccess,
		);
		// Registered before the wait, so that the page can already close the watcher during a long
		// first scan.
		page.own(id, watcher);
		await ready;
	},
	"watchers.close": ({ page }, id) => {
		page.find(Watcher, id)?.end();
		page.release(Watcher, id);
	},
};
