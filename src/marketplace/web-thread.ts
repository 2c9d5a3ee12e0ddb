import type { WebQuestion, WebReply, WebTask } from "../tools/web.ts";
import { type BackgroundWorker, loadWorker } from "../tools/worker.ts";

interface Waiting {
	resolve(result: unknown): void;
	reject(error: Error): void;
	onLoaded?: ((bytes: number) => void) | undefined;
}

const waiting = new Map<number, Waiting>();
let thread: BackgroundWorker | null = null;
let lastId = 0;

/** Started by the first question: nobody reaches a server before the user has asked for something. */
function getThread(): BackgroundWorker {
	if (!thread) {
		thread = loadWorker("workers/web");
		thread.onmessage = ({ data }) => {
			const reply = data as WebReply; // that thread sends nothing else
			const asked = waiting.get(reply.id);
			if ("loaded" in reply) {
				asked?.onLoaded?.(reply.loaded);
				return;
			}
			waiting.delete(reply.id);
			"error" in reply ? asked?.reject(new Error(reply.error)) : asked?.resolve(reply.result);
		};
		thread.onerror = (error) => {
			thread = null;
			for (const { reject } of waiting.values()) {
				reject(error);
			}
			waiting.clear();
		};
	}
	return thread;
}

/** Lets the thread of the main process do it: pages may only ask servers that expect them. */
export function askWeb<T>(
	task: WebTask,
	{ signal, onLoaded }: { signal?: AbortSignal; onLoaded?: (bytes: number) => void } = {},
): Promise<T> {
	const id = ++lastId;
	const send = (question: WebQuestion) => getThread().postMessage(question);
	return new Promise<T>((resolve, reject) => {
		waiting.set(id, { resolve: resolve as Waiting["resolve"], reject, onLoaded }); // each task has its own kind of result
		signal?.addEventListener("abort", () => send({ id, abort: true }), { once: true });
		send({ id, task });
	});
}
