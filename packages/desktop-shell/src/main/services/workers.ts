import { Worker } from "node:worker_threads";
import { largeMessage } from "../../wire.ts";
import type { PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";

class Thread implements PageResource {
	/** Until the page has fetched them. */
	readonly largeMessages = new Map<number, Uint8Array>();

	constructor(readonly worker: Worker) {}

	end(): void {
		void this.worker.terminate();
	}
}

/** `scripts`: name → file, given by the application. Pages start nothing else. */
export function createWorkers(scripts: Record<string, string> = {}): HandlersOf<"workers"> {
	let lastMessageId = 0;
	return {
		"workers.start": ({ page, window: { territory } }, id, name) => {
			const script = Object.hasOwn(scripts, name) ? scripts[name] : undefined;
			if (!script) {
				throw new Error(`There is no worker "${name}".`);
			}
			const worker = new Worker(script, { env: process.env, workerData: { territory: territory.facts() } });
			const thread = page.own(id, new Thread(worker));
			worker.on("message", (data) => {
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
				// Whoever waits for an answer learns that none will come. Ended from outside, it is released already.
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
			if (!message) {
				throw new Error("The worker has ended.");
			}
			if (to >= message.length) {
				messages?.delete(messageId);
			}
			return message.subarray(from, to);
		},
		"workers.terminate": ({ page }, id) => {
			const thread = page.find(Thread, id);
			page.release(Thread, id);
			thread?.end();
		},
	};
}
