import { Worker } from "node:worker_threads";
import type { PageResource } from "../windows/page.ts";
import type { HandlersOf } from "./handlers.ts";

class Thread implements PageResource {
	constructor(readonly worker: Worker) {}

	end(): void {
		void this.worker.terminate();
	}
}

/** `scripts`: name → file, given by the application. Pages start nothing else. */
export function createWorkers(scripts: Record<string, string> = {}): HandlersOf<"workers"> {
	return {
		"workers.start": ({ page, window: { territory } }, id, name) => {
			const script = Object.hasOwn(scripts, name) ? scripts[name] : undefined;
			if (!script) {
				throw new Error(`There is no worker "${name}".`);
			}
			const worker = new Worker(script, { env: process.env, workerData: { territory: territory.facts() } });
			page.own(id, new Thread(worker));
			worker.on("message", (data) => page.tell("workers.message", id, data));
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
		"workers.terminate": ({ page }, id) => {
			const thread = page.find(Thread, id);
			page.release(Thread, id);
			thread?.end();
		},
	};
}
