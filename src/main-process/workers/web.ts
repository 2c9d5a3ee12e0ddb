/*
 * Carries out web tasks, several at a time, and posts one final reply for each, with its result or
 * its error. The id of a question ties together its progress, its reply and a later request to
 * abort it.
 */
import { parentPort } from "node:worker_threads";
import { placeToWrite } from "desktop-shell/worker";
import { reasonOf } from "../../tools/reason.ts";
import type { WebQuestion, WebReply, WebTask } from "../../tools/web.ts";
import { unzip } from "../../tools/workers/unzip.ts";
import { download, getBytes, getJson } from "../../tools/workers/web.ts";

const running = new Map<number, AbortController>();

const tell = (reply: WebReply) => parentPort!.postMessage(reply);

/** The page draws no more steps than these. */
const shortestStep = 100;

async function run(id: number, task: WebTask, signal: AbortSignal): Promise<unknown> {
	if (task.kind === "json") {
		return getJson({ ...task, signal });
	}
	if (task.kind === "bytes") {
		return new Uint8Array(await getBytes({ ...task, signal }));
	}
	if (task.kind === "unzip") {
		return unzip(await placeToWrite(task.archive), await placeToWrite(task.folder));
	}
	let last = 0;
	await download({ ...task, path: await placeToWrite(task.path), signal }, (loaded) => {
		const now = performance.now();
		// With progress at 500, 550 and 620 ms, the page hears of the first and the last. The end
		// of a download is told by the final reply, not by this.
		if (now - last > shortestStep) {
			last = now;
			tell({ id, loaded });
		}
	});
	return undefined;
}

parentPort?.on("message", async (question: WebQuestion) => {
	const { id } = question;
	if ("abort" in question) {
		// Does nothing if the task is already over. The abort itself sends no reply; that comes
		// from the task.
		running.get(id)?.abort();
		return;
	}
	const controller = new AbortController();
	running.set(id, controller);
	const reply = await run(id, question.task, controller.signal).then(
		(result): WebReply => ({ id, result }),
		(error): WebReply => ({ id, error: reasonOf(error) }),
	);
	running.delete(id);
	tell(reply);
});
