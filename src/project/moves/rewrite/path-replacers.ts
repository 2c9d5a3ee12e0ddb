import { application, workers } from "desktop-shell/page";
import { splitArrayIntoChunks } from "../../../tools/tools.ts";
import type { MovedPath } from "./replace-paths.ts";
import type { RewriteReply, RewriteRequest } from "./rewrite-files.ts";

/** For fewer files, starting another thread takes longer than reading them. */
const minForThread = 200;

interface Thread {
	/** The thread has crashed, and can't be used again. */
	isLost: boolean;
	run(request: RewriteRequest): Promise<RewriteReply>;
	end(): void;
}

/** If a thread crashes, all files of its request count as failed. */
function startThread(): Thread {
	const worker = workers.start("files-replace");
	let moves: MovedPath[] | null = null;
	const thread: Thread = {
		isLost: false,
		run: (request) =>
			new Promise((resolve) => {
				worker.onmessage = ({ data }) => resolve(data as RewriteReply); // the worker's one answer to each request
				worker.onerror = ({ message }) => {
					thread.isLost = true;
					resolve({ rewritten: [], failures: request.paths.map((path) => ({ path, message })) });
				};
				worker.postMessage(request.moves === moves ? { ...request, moves: [], isSameMoves: true } : request);
				moves = request.moves;
			}),
		end: () => worker.terminate(),
	};
	return thread;
}

/**
 * Background threads that replace the paths of moved assets in files. They are kept for further requests until `end` is called,
 * since starting them takes longer than most requests. Only one request may run at a time.
 */
export class PathReplacers {
	private _threads: Thread[] = [];

	/** A limit for the number of threads that search files, so that the user can continue to work. */
	constructor(private readonly _threadsForTrial = application.processors) {}

	async run(request: RewriteRequest): Promise<RewriteReply> {
		const { paths, isTrial } = request;
		const most = Math.max(1, isTrial ? this._threadsForTrial : application.processors);
		const count = Math.min(most, Math.ceil(paths.length / minForThread));
		const chunks = splitArrayIntoChunks(paths, Math.ceil(paths.length / Math.max(1, count)));
		this._threads = this._threads.filter(({ isLost }) => !isLost);
		while (this._threads.length < chunks.length) {
			this._threads.push(startThread());
		}
		const replies = await Promise.all(chunks.map((paths, index) => this._threads[index]!.run({ ...request, paths })));
		return { rewritten: replies.flatMap(({ rewritten }) => rewritten), failures: replies.flatMap(({ failures }) => failures) };
	}

	end(): void {
		for (const thread of this._threads.splice(0)) {
			thread.end();
		}
	}
}

/** For a single request. */
export async function replacePathsInFiles(request: RewriteRequest): Promise<RewriteReply> {
	const replacers = new PathReplacers();
	try {
		return await replacers.run(request);
	} finally {
		replacers.end();
	}
}
