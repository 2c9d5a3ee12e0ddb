import { relative } from "node:path";
import { type FSWatcher, watch } from "chokidar";
import picomatch from "picomatch";
import type { WatchEventKind, WatchOptions } from "../../messages.ts";
import type { PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";

const slashes = (path: string) => (process.platform === "win32" ? path.replaceAll("\\", "/") : path);

export class Watcher implements PageResource {
	constructor(private readonly watcher: FSWatcher) {}

	end(): void {
		void this.watcher.close();
	}
}

function ignoreTest(folder: string, patterns: string[] = []): (path: string) => boolean {
	const matches = patterns.map((pattern) => picomatch(pattern, { dot: true }));
	return (path) => {
		const full = slashes(path);
		const inside = slashes(relative(folder, path));
		return inside !== "" && matches.some((match) => match(full) || match(inside));
	};
}

export function startWatcher(
	path: string,
	{ recursive = false, events, ignore, settle }: WatchOptions,
	onEvent: (kind: WatchEventKind, path: string) => void,
	onError: (error: Error) => void,
): { watcher: Watcher; ready: Promise<void> } {
	const watcher = watch(path, {
		ignoreInitial: true,
		depth: recursive ? undefined : 0,
		ignored: ignoreTest(path, ignore),
		awaitWriteFinish: settle ? { stabilityThreshold: settle, pollInterval: 50 } : false,
		// A file that an editor saves by replacing it is the same file to its user.
		atomic: true,
	});
	const wanted = new Set<string>(events ?? ["add", "addDir", "change", "unlink", "unlinkDir"]);
	watcher.on("all", (kind, changed) => {
		if (wanted.has(kind)) {
			onEvent(kind as WatchEventKind, slashes(changed));
		}
	});
	watcher.on("error", (error) => onError(error instanceof Error ? error : new Error(String(error))));
	return { watcher: new Watcher(watcher), ready: new Promise((resolve) => watcher.once("ready", resolve)) };
}

export const watchers: HandlersOf<"watchers"> = {
	"watchers.start": async ({ page }, id, path, options) => {
		const { watcher, ready } = startWatcher(
			path,
			options,
			(kind, changed) => page.tell("watchers.event", id, kind, changed),
			(error) => page.tell("watchers.error", id, error),
		);
		page.own(id, watcher);
		await ready;
	},
	"watchers.close": ({ page }, id) => {
		page.find(Watcher, id)?.end();
		page.release(Watcher, id);
	},
};
