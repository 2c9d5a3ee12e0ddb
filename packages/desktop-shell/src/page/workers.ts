import { on, request, send } from "./link.ts";

export interface ShellWorker {
	postMessage(data: unknown, transfer?: Transferable[]): void;
	onmessage: ((event: { data: unknown }) => void) | null;
	onerror: ((error: Error) => void) | null;
	terminate(): void;
}

const running = new Map<number, ShellWorker>();
let lastId = 0;

on("workers.message", (id, data) => running.get(id)?.onmessage?.({ data }));
on("workers.error", (id, error) => running.get(id)?.onerror?.(error));

export const workers = {
	/** A thread of the main process, by the name under which the application registered it. */
	start(name: string): ShellWorker {
		const id = ++lastId;
		const worker: ShellWorker = {
			onmessage: null,
			onerror: null,
			postMessage: (data) => send("workers.post", id, data),
			terminate() {
				running.delete(id);
				send("workers.terminate", id);
			},
		};
		running.set(id, worker);
		request("workers.start", id, name).catch((error) => worker.onerror?.(error));
		return worker;
	},
};
