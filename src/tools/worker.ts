import { type ShellWorker, workers } from "desktop-shell/page";

/** A background worker. Those that need files are threads of the main process; one interface serves for all. */
export type BackgroundWorker = ShellWorker;

interface Waiting {
	resolve: (reply: never) => void;
	reject: (error: Error) => void;
}

/** Requests that wait for an answer, by their `id`; undefined stands for the one that takes whatever comes first. */
const waitingFor = new WeakMap<BackgroundWorker, Map<unknown, Waiting>>();

/** For packers, which name workers by paths, such as "workers/upload". The editor itself starts them by `workers.start`. */
export function loadWorker(path: string): BackgroundWorker {
	return workers.start(path.replace(/^workers\//, ""));
}

function listen(worker: BackgroundWorker): Map<unknown, Waiting> {
	const waiting = new Map<unknown, Waiting>();
	waitingFor.set(worker, waiting);
	worker.onmessage = ({ data }) => {
		const id = waiting.has(undefined) ? undefined : (data as { id?: unknown } | null)?.id;
		const request = waiting.get(id);
		waiting.delete(id);
		if (request && id === undefined) {
			worker.terminate();
		}
		request?.resolve(data as never);
	};
	worker.onerror = (error) => {
		worker.terminate();
		for (const { reject } of waiting.values()) {
			reject(error);
		}
		waiting.clear();
	};
	return waiting;
}

/**
 * Sends one request and resolves with its reply. A request with an `id` waits for the reply with the same `id` and leaves
 * the worker to its owner; without one, the first reply counts and the worker ends. Rejects when the worker dies.
 */
export function executeSimpleWorker<T>(pathOrWorker: string | BackgroundWorker, data: object, transfer?: Transferable[]): Promise<T> {
	const worker = typeof pathOrWorker === "string" ? loadWorker(pathOrWorker) : pathOrWorker;
	const waiting = waitingFor.get(worker) ?? listen(worker);
	return new Promise((resolve, reject) => {
		waiting.set((data as { id?: unknown }).id, { resolve, reject });
		worker.postMessage(data, transfer);
	});
}
