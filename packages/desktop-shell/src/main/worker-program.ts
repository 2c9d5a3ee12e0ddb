// Runs one worker thread in a process of its own, and passes on its messages. A thread that is out of memory can end the whole
// process in which it runs.
import { Worker } from "node:worker_threads";
import type { LoneWorkerStart } from "./services/lone-worker.ts";

const megabyte = 2 ** 20;

const tell = (event: string, value: unknown) => process.send!([event, value]); // started with a channel

process.once("message", ({ script, workerData, limit }: LoneWorkerStart) => {
	const start = process.memoryUsage.rss();
	const worker = new Worker(script, { workerData, resourceLimits: { maxOldGenerationSizeMb: limit } });
	process.on("message", (data) => worker.postMessage(data));
	worker.on("message", (data) => tell("message", data));
	worker.on("messageerror", (error) => tell("messageerror", error));
	worker.on("error", (error: NodeJS.ErrnoException) =>
		error?.code === "ERR_WORKER_OUT_OF_MEMORY" ? process.exit() : tell("error", error),
	);
	worker.on("exit", (code) => tell("exit", code));
	// The JavaScript engine doesn't count buffers.
	setInterval(() => process.memoryUsage.rss() - start > 2 * limit * megabyte && process.exit(), 100);
});
process.on("disconnect", () => process.exit());
for (const stream of [process.stdout, process.stderr]) {
	stream.on("error", () => {}); // the application's terminal may be gone
}
