/*
 * Runs the application's scripts in workers for a page and carries messages in both directions.
 * Each worker is wrapped in a Thread that the page owns under its id. Ordinary messages are told
 * to the page at once. Of a large one, the page only learns the number and length, and fetches the
 * bytes in pieces while the Thread keeps them.
 */
import { Worker } from "node:worker_threads";
import { largeMessage } from "../../wire.ts";
import type { ShellOptions } from "../types.ts";
import type { PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";
import { LoneWorker } from "./lone-worker.ts";

class Thread implements PageResource {
	/** Large messages that the page hasn't fetched yet. */
	readonly largeMessages = new Map<number, Uint8Array>();

	constructor(readonly worker: Worker | LoneWorker) {}

	end(): void {
		void this.worker.terminate();
	}
}

/** Pages can only start scripts that the application has registered. */
export function createWorkers({ workers: scripts = {}, workerMemory = {}, programs }: ShellOptions): HandlersOf<"workers"> {
	// Shared by all workers of all pages, so a number is never used twice. The first is 1.
	let lastMessageId = 0;
	return {
		"workers.start": ({ page, window: { fileAccess } }, id, name) => {
			// Only own properties count: a name such as "toString" would otherwise find something
			// inherited.
			const script = Object.hasOwn(scripts, name) ? scripts[name] : undefined;
			if (!script) {
				throw new Error(`There is no worker "${name}".`);
			}
			// No limit, or 0, leads to an ordinary worker thread.
			const limit = workerMemory[name];
			const workerData = { fileAccess: fileAccess.state() };
			const worker = limit
				? new LoneWorker(programs.worker, { script, workerData, limit })
				: new Worker(script, { env: process.env, workerData });
			const thread = page.own(id, new Thread(worker));
			worker.on("message", (data) => {
				// The `in` operator throws on strings, numbers and null, so the first check must
				// stay in front.
				if (data instanceof Object && largeMessage in data) {
					const bytes: Uint8Array = data[largeMessage];
					thread.largeMessages.set(++lastMessageId, bytes);
					page.tell("workers.large", id, lastMessageId, bytes.length);
				} else {
					page.tell("workers.message", id, data);
				}
			});
			worker.on("messageerror", (error) => page.tell("workers.error", id, error));
			worker.on("error", (error) => page.tell("workers.error", id, error instanceof Error ? error : new Error(String(error))));
			worker.on("exit", (code) => {
				// Tells the page that there will be no more answers. If the worker was terminated by the page, it isn't
				// registered any more.
				if (page.find(Thread, id)) {
					page.release(Thread, id);
					page.tell("workers.error", id, new Error(`The worker "${name}" ended with code ${code}.`));
				}
			});
		},
		"workers.post": ({ page }, id, data) => page.find(Thread, id)?.worker.postMessage(data),
		"workers.take": ({ page }, id, messageId, from, to) => {
			const messages = page.find(Thread, id)?.largeMessages;
			const message = messages?.get(messageId);
			// Also reached for a message that was already fetched to its end.
			if (!message) {
				throw new Error("The worker has ended.");
			}
			// Of 10 bytes, a request from 0 to 6 keeps the message and one from 6 to 10 removes
			// it. The piece that reaches the end must therefore be asked for last.
			if (to >= message.length) {
				messages?.delete(messageId);
			}
			return message.subarray(from, to);
		},
		"workers.terminate": ({ page }, id) => {
			const thread = page.find(Thread, id);
			// Released before it ends, so that the exit handler no longer finds the thread and
			// reports no error.
			page.release(Thread, id);
			thread?.end();
		},
	};
}
