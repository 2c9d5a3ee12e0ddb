// Windows lets nobody rename a folder while one inside it is watched. There, all who watch something in a project share one watcher of
// the project's folder.

import { type FSWatcher, promises as fs, watch } from "node:fs";
import { dirname, join, normalize } from "node:path";
import type { WatchEventKind, WatchOptions } from "../../messages.ts";
import { isBelow } from "../file-access.ts";

interface Shared {
	watcher: FSWatcher;
	listeners: Set<Listener>;
}

interface Listener {
	/** Something has happened there. Null: so much at once that Windows doesn't say where, as when git changes branches. */
	notice(path: string | null): void;
	fail(error: Error): void;
}

const watched = new Map<string, Shared>();

function share(project: string): Shared {
	const listeners = new Set<Listener>();
	const watcher = watch(project, { recursive: true }, (_, name) => {
		for (const listener of listeners) {
			listener.notice(name && join(project, name));
		}
	});
	watcher.on("error", (error) => {
		for (const listener of listeners) {
			listener.fail(error);
		}
	});
	const shared = { watcher, listeners };
	watched.set(project, shared);
	return shared;
}

/** Returns how to stop. */
function listenTo(project: string, listener: Listener): () => void {
	const shared = watched.get(project) ?? share(project);
	shared.listeners.add(listener);
	return () => {
		shared.listeners.delete(listener);
		if (shared.listeners.size === 0) {
			shared.watcher.close();
			watched.delete(project);
		}
	};
}

/** Some editors save a file by replacing it, which takes a moment. */
const usualDelay = 100;

const folder = "folder";

/** Tells what has happened to the entries below a path, by what was there before. */
class Entries {
	/** Path → the state of the file, or `folder`. */
	private readonly known = new Map<string, string>();
	private readonly timers = new Map<string | null, NodeJS.Timeout>();

	constructor(
		private readonly root: string,
		private readonly options: WatchOptions,
		private readonly isIgnored: (path: string) => boolean,
		private readonly tell: (kind: WatchEventKind, path: string) => void,
	) {}

	notice(path: string | null): void {
		const isMeant = (path: string) =>
			path === this.root || (this.options.recursive ? isBelow(this.root, path) : dirname(path) === this.root);
		if (path === null || (isMeant(path) && !this.isIgnored(path))) {
			clearTimeout(this.timers.get(path));
			const look = () => {
				this.timers.delete(path);
				for (const each of path === null ? new Set([this.root, ...this.known.keys()]) : [path]) {
					void this.look(each, false, path === null);
				}
			};
			this.timers.set(path, setTimeout(look, this.options.settle ?? usualDelay));
		}
	}

	/** `isStart`: it was there before. `isThorough`: a known folder may have new entries. */
	async look(path: string, isStart = false, isThorough = false): Promise<void> {
		const stats = await fs.stat(path).catch(() => null);
		if (!stats) {
			this.forget(path);
			return;
		}
		const isFolder = stats.isDirectory();
		const state = isFolder ? folder : `${stats.size} ${stats.mtimeMs}`;
		const previous = this.known.get(path);
		const isNew = previous === undefined;
		this.known.set(path, state);
		if (!isStart && previous !== state) {
			this.tell(isFolder ? "addDir" : isNew ? "add" : "change", path);
		}
		if (isFolder && (isNew || isThorough) && (path === this.root || this.options.recursive)) {
			const entries = await fs.readdir(path).catch(() => []);
			const paths = entries.map((name) => join(path, name)).filter((path) => !this.known.has(path) && !this.isIgnored(path));
			await Promise.all(paths.map((path) => this.look(path, isStart)));
		}
	}

	private forget(path: string): void {
		for (const [entry, state] of [...this.known].filter(([entry]) => entry === path || isBelow(path, entry))) {
			this.known.delete(entry);
			this.tell(state === folder ? "unlinkDir" : "unlink", entry);
		}
	}

	end(): void {
		this.timers.forEach(clearTimeout);
	}
}

/** Tells of the same changes as a watcher of the path itself. */
export async function watchInProject(
	project: string,
	path: string,
	options: WatchOptions,
	isIgnored: (path: string) => boolean,
	onEvent: (kind: WatchEventKind, path: string) => void,
	onError: (error: Error) => void,
): Promise<{ close(): void }> {
	const root = normalize(path);
	if (options.entriesOnly) {
		const notice = (changed: string | null) => (changed === null || dirname(changed) === root) && onEvent("change", changed ?? root);
		return { close: listenTo(normalize(project), { notice, fail: onError }) };
	}
	const entries = new Entries(root, options, isIgnored, onEvent);
	const stop = listenTo(normalize(project), { notice: (changed) => entries.notice(changed), fail: onError });
	await entries.look(root, true);
	return {
		close() {
			stop();
			entries.end();
		},
	};
}
