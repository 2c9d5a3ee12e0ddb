import { decodeFrame } from "../wire.ts";
import { on, request, requestOverHttp, send } from "./link.ts";

export interface ShellWorker {
	postMessage(data: unknown, transfer?: Transferable[]): void;
	onmessage: ((event: { data: unknown }) => void) | null;
	onerror: ((error: Error) => void) | null;
	terminate(): void;
}

const running = new Map<number, ShellWorker>();
let lastId = 0;
/** Bytes. The browser copies whatever arrives in one message, which blocks the page. */
const maxPiece = 1024 * 1024;

on("workers.message", (id, data) => running.get(id)?.onmessage?.({ data }));
on("workers.large", async (id, messageId, size) => {
	try {
		const frame = new Uint8Array(size);
		for (let from = 0; from < size; from += maxPiece) {
			frame.set(await requestOverHttp("workers.take", id, messageId, from, from + maxPiece), from);
		}
		const [data] = decodeFrame(frame, true) as unknown[];
		running.get(id)?.onmessage?.({ data });
	} catch (error) {
		running.get(id)?.onerror?.(error as Error); // only requests fail here
	}
});
on("workers.error", (id, error) => running.get(id)?.onerror?.(error));

export const workers = {
	/** A thread of the main process, by the name with which the application has registered it. */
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
