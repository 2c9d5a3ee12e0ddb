/*
 * Runs in a worker thread and carries out what pages ask for, by the name of a task. Each question
 * gets an abort controller under its id; then its task runs, may tell its progress, and ends in
 * one reply with either the result or the error. An abort message carries the id of the question
 * that it stops and gets no reply of its own. Questions don't wait for each other here, so replies
 * can come in another order.
 */
import { unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { parentPort } from "node:worker_threads";
import { images, postLarge, readBytes, resolveToChange, resolveToWrite, writeBytes } from "desktop-shell/worker";
import { forEachPooled } from "../pool.ts";
import { reasonOf } from "../reason.ts";
import { checkContent } from "./check-content.ts";
import { download, getBytes, getJson } from "./client.ts";
import { packNormalParallax, packOrm } from "./pack-textures.ts";
import { clear, move, prepareMove } from "./staged-files.ts";
import type { WebInput, WebQuestion, WebReply, WebTaskName, WebTasks } from "./tasks.ts";
import { countEntries, unzip } from "./unzip.ts";

const filesAtOnce = 8;

interface Run {
	signal: AbortSignal;
	onLoaded(bytes: number): void;
}

/**
 * The mapped type ties each name to its input and result, so a task that is added to `WebTasks`
 * doesn't compile until it is here too.
 */
const tasks: { [K in WebTaskName]: (input: WebInput<K>, run: Run) => Promise<ReturnType<WebTasks[K]>> } = {
	getBytes: (request, { signal }) => getBytes(request, signal),
	getJson: (request, { signal }) => getJson(request, signal),
	async download(file, { signal, onLoaded }) {
		const path = await resolveToWrite(file.path);
		// The resolved path stands after the spread, so that it replaces the one that the page
		// sent.
		const size = await download({ ...file, path }, onLoaded, signal);
		await checkContent(path, images.metadata);
		return size;
	},
	countEntries,
	async unpack(archive, { signal }) {
		const path = await resolveToWrite(archive);
		const folder = dirname(path);
		const names = await unzip(path, folder, signal);
		await forEachPooled(names, filesAtOnce, (name) => checkContent(join(folder, name), images.metadata));
		// Comes last, so that a failure in unpacking or checking leaves the archive where it is.
		await unlink(path);
	},
	async convertPanorama(panorama) {
		// The engine is large, and few imports need it.
		const { encodeEnvironment } = await import("./encode-environment.ts");
		await writeBytes(`${panorama}.env`, await encodeEnvironment(panorama, await readBytes(panorama)));
	},
	packNormalParallax: async ({ normal, displacement, to }) => writeBytes(to, await packNormalParallax(images, normal, displacement)),
	packOrm: async ({ to, ...maps }) => writeBytes(to, await packOrm(images, maps)),
	prepareMove: (staging) => prepareMove(staging, resolveToChange),
	move: (staging) => move(staging, resolveToChange),
	clear: (staging) => clear(staging, resolveToChange),
};

const running = new Map<number, AbortController>();

const tell = (reply: WebReply) => parentPort!.postMessage(reply);

/** Milliseconds. The page draws no more steps. */
const minInterval = 100;
/** In bytes. More would block the page's main thread on arrival. */
const maxMessageSize = 1024 * 1024;

parentPort?.on("message", async (question: WebQuestion) => {
	const { id } = question;
	if ("abort" in question) {
		// Does nothing when the question has already been answered.
		running.get(id)?.abort();
		return;
	}
	const controller = new AbortController();
	running.set(id, controller);
	let last = 0;
	const run = {
		signal: controller.signal,
		onLoaded(loaded: number) {
			const now = performance.now();
			// When a step was told at 500 ms, one at 580 is dropped and one at 610 is told.
			if (now - last > minInterval) {
				last = now;
				tell({ id, loaded });
			}
		},
	};
	const perform = tasks[question.name] as (input: unknown, run: Run) => Promise<unknown>; // the page sends what belongs to the name
	// Both outcomes become a reply, so that a task that fails still answers the page.
	const reply = await perform(question.input, run).then(
		(result): WebReply => ({ id, result }),
		(error): WebReply => ({ id, error: reasonOf(error), status: error?.status, isUnreached: error?.isUnreached }),
	);
	running.delete(id);
	"result" in reply && reply.result instanceof Uint8Array && reply.result.length > maxMessageSize ? postLarge(reply) : tell(reply);
});
