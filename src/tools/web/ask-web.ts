import { type ShellWorker, workers } from "desktop-shell/page";
import type { WebInput, WebQuestion, WebReply, WebTaskName, WebTasks } from "./tasks.ts";

interface Waiting {
	resolve(result: unknown): void;
	reject(error: Error): void;
	onLoaded: ((bytes: number) => void) | undefined;
}

interface WebOptions {
	signal?: AbortSignal | undefined;
	onLoaded?: (bytes: number) => void;
}

/** A server has answered, and doesn't give what was asked for. */
export class RefusedError extends Error {
	constructor(
		message: string,
		readonly status: number,
	) {
		super(message);
	}
}

/** There was no connection to a server. */
export class UnreachedError extends Error {}

function toError({ error, status, isUnreached }: Extract<WebReply, { error: string }>): Error {
	if (status) {
		return new RefusedError(error, status);
	}
	return isUnreached ? new UnreachedError(error) : new Error(error);
}

/**
 * A thread of the main process that reaches foreign servers: pages may only ask those that expect them. It may write where its
 * page may at the moment when it begins.
 */
export class WebThread {
	private readonly _waiting = new Map<number, Waiting>();
	private _worker: ShellWorker | null = null;
	private _lastId = 0;

	/** Only started by the first request, so that the editor contacts no server before the user has asked for something. */
	private _start(): ShellWorker {
		const worker = workers.start("web");
		worker.onmessage = ({ data }) => this._receive(data as WebReply); // that thread sends nothing else
		worker.onerror = (error) => {
			this._worker = null;
			for (const { reject } of this._waiting.values()) {
				reject(error);
			}
			this._waiting.clear();
		};
		return worker;
	}

	private _receive(reply: WebReply): void {
		const asked = this._waiting.get(reply.id);
		if ("loaded" in reply) {
			asked?.onLoaded?.(reply.loaded);
			return;
		}
		this._waiting.delete(reply.id);
		if ("error" in reply) {
			asked?.reject(toError(reply));
		} else {
			asked?.resolve(reply.result);
		}
	}

	/** Aborted, it fails with the signal's reason once the thread has stopped. */
	async ask<K extends WebTaskName>(name: K, input: WebInput<K>, { signal, onLoaded }: WebOptions = {}): Promise<ReturnType<WebTasks[K]>> {
		signal?.throwIfAborted();
		this._worker ??= this._start();
		const id = ++this._lastId;
		const send = (question: WebQuestion) => this._worker?.postMessage(question);
		const abort = () => send({ id, abort: true });
		signal?.addEventListener("abort", abort);
		try {
			return await new Promise<ReturnType<WebTasks[K]>>((resolve, reject) => {
				this._waiting.set(id, { resolve: resolve as Waiting["resolve"], reject, onLoaded }); // each task has its own kind of result
				send({ id, name, input });
			});
		} catch (error) {
			signal?.throwIfAborted();
			throw error;
		} finally {
			signal?.removeEventListener("abort", abort);
		}
	}

	end(): void {
		this._worker?.terminate();
		this._worker = null;
	}
}

/** One task that writes. */
export async function runWebTask<K extends WebTaskName>(name: K, input: WebInput<K>): Promise<ReturnType<WebTasks[K]>> {
	const thread = new WebThread();
	try {
		return await thread.ask(name, input);
	} finally {
		thread.end();
	}
}

const shared = new WebThread();

/** For what is only read. */
export const askWeb: WebThread["ask"] = (name, input, options) => shared.ask(name, input, options);
