import { application, type ShellWorker, workers } from "desktop-shell/page";
import { splitArrayIntoChunks } from "../../../tools/tools.ts";
import type { MovedPath } from "./replace-paths.ts";
import type { RewriteReply, RewriteRequest } from "./rewrite-files.ts";

/** For fewer files, starting another thread takes longer than reading them. */
const minForThread = 200;

/**
 * Background threads that replace the paths of moved assets in files. They are kept for further requests until `end` is called,
 * since starting them takes longer than most requests. Only one request may run at a time.
 */
export class PathReplacers {
	/** With the moves that each has got last. */
	private readonly _threads = new Map<ShellWorker, MovedPath[] | null>();

	/** A limit for the number of threads that search files, so that the user can continue to work. */
	constructor(private readonly _threadsForTrial = application.processors) {}

	async run(request: RewriteRequest): Promise<RewriteReply> {
		const { paths, isTrial } = request;
		const most = Math.max(1, isTrial ? this._threadsForTrial : application.processors);
		const count = Math.min(most, Math.ceil(paths.length / minForThread));
		const chunks = splitArrayIntoChunks(paths, Math.ceil(paths.length / Math.max(1, count)));
		while (this._threads.size < chunks.length) {
			this._threads.set(workers.start("files-replace"), null);
		}
		const threads = [...this._threads.keys()];
		const replies = await Promise.all(chunks.map((paths, index) => this._ask(threads[index]!, { ...request, paths })));
		return { rewritten: replies.flatMap(({ rewritten }) => rewritten), failures: replies.flatMap(({ failures }) => failures) };
	}

	private _ask(thread: ShellWorker, request: RewriteRequest): Promise<RewriteReply> {
		const { moves, paths } = request;
		const isSameMoves = this._threads.get(thread) === moves;
		this._threads.set(thread, moves);
		return new Promise((resolve) => {
			thread.onmessage = ({ data }) => resolve(data as RewriteReply); // its one answer to each request
			thread.onerror = ({ message }) => {
				this._threads.delete(thread); // it has crashed
				thread.terminate();
				resolve({ rewritten: [], failures: paths.map((path) => ({ path, message })) });
			};
			thread.postMessage(isSameMoves ? { ...request, moves: [], isSameMoves } : request);
		});
	}

	end(): void {
		for (const thread of this._threads.keys()) {
			thread.terminate();
		}
		this._threads.clear();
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
