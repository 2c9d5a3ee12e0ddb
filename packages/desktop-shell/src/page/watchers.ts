import type { WatchEventKind, WatchOptions } from "../messages.ts";
import { on, request, send } from "./link.ts";

interface Watch {
	onEvent: (event: { kind: WatchEventKind; path: string }) => void;
	onError: (error: Error) => void;
}

const watches = new Map<number, Watch>();
let lastId = 0;

on("watchers.event", (id, kind, path) => watches.get(id)?.onEvent({ kind, path }));
on("watchers.error", (id, error) => watches.get(id)?.onError(error));

export const watchers = {
	/** Doesn't report files that exist at the start. Continues after errors. `ready` resolves once changes are reported. */
	watch(path: string, options: WatchOptions, onEvent: Watch["onEvent"], onError: Watch["onError"] = console.error) {
		const id = ++lastId;
		watches.set(id, { onEvent, onError });
		const ready = request("watchers.start", id, path, options).catch(onError);
		return {
			ready,
			close(): void {
				watches.delete(id);
				// A watcher that is still starting can't be closed yet, and would otherwise run as long as the page.
				void ready.then(() => send("watchers.close", id));
			},
		};
	},
};
