import { Worker } from "node:worker_threads";
import { largeMessage } from "../../wire.ts";
import type { ShellOptions } from "../types.ts";
import type { PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";

class Thread implements PageResource {
	/** Large messages that the page hasn't fetched yet. */
	readonly largeMessages = new Map<number, Uint8Array>();

	constructor(readonly worker: Worker) {}

	end(): void {
		void this.worker.terminate();
	}
}

const megabyte = 2 ** 20;

/**
 * The JavaScript engine ends a thread whose objects exceed the limit. Buffers aren't included, and can only be measured for the
 * whole process. It may need memory for other work, too, so its limit is twice as high.
 */
function watchBuffers(worker: Worker, limit: number, onPassed: () => void): void {
	const start = process.memoryUsage.rss();
	const timer = setInterval(() => {
		if (process.memoryUsage.rss() - start > 2 * limit * megabyte) {
			clearInterval(timer);
			onPassed();
			void worker.terminate();
		}
	}, 100);
	worker.once("exit", () => clearInterval(timer));
}

/** Pages can only start scripts that the application has registered. */
export function createWorkers({ workers: scripts = {}, workerMemory = {} }: ShellOptions): HandlersOf<"workers"> {
	let lastMessageId = 0;
	return {
		"workers.start": ({ page, window: { fileAccess } }, id, name) => {
			const script = Object.hasOwn(scripts, name) ? scripts[name] : undefined;
			if (!script) {
				throw new Error(`There is no worker "${name}".`);
			}
			const limit = workerMemory[name];
			const worker = new Worker(script, {
				env: process.env,
				workerData: { fileAccess: fileAccess.state() },
				resourceLimits: limit ? { maxOldGenerationSizeMb: limit } : {},
			});
			const thread = page.own(id, new Thread(worker));
			const tellLimit = () => page.tell("workers.error", id, new Error(`The worker "${name}" took more than ${limit} MB of memory.`));
			if (limit) {
				watchBuffers(worker, limit, tellLimit);
			}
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
			worker.on("error", (error: NodeJS.ErrnoException) => {
				if (error?.code === "ERR_WORKER_OUT_OF_MEMORY") {
					tellLimit();
				} else {
					page.tell("workers.error", id, error instanceof Error ? error : new Error(String(error)));
				}
			});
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
