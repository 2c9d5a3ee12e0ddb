import { paths, type ShellWorker, workers } from "desktop-shell/page";
import { ensureTemporaryDirectoryExists } from "./project.ts";
import { getProjectAssetsRootUrl, projectConfiguration } from "./project-configuration.ts";
import type { BundleRequest } from "./workers/bundle-scripts.ts";

export interface CompileScriptOptions {
	/** Absolute paths of the sources to start from. */
	entryPoints: string[];
	/** Absolute path of the one file that is written; ends with ".cjs". */
	outfile: string;
	/** Told of each source file that is read. */
	onTransformSource?: (absolutePath: string) => void;
}

export interface CompileRequest extends BundleRequest {
	id: number;
	tellsSources: boolean;
}

export type CompileMessage = { id: number; sources: string[] } | { id: number; isDone: true; error?: string };

interface Job {
	onSource?: (absolutePath: string) => void;
	resolve: () => void;
	reject: (error: Error) => void;
}

const jobs = new Map<number, Job>();
let lastId = 0;
let compiler: ShellWorker | undefined;

function startCompiler(): ShellWorker {
	const worker = workers.start("compile");
	worker.onmessage = ({ data }) => {
		const message = data as CompileMessage; // what the worker sends
		const job = jobs.get(message.id);
		if ("sources" in message) {
			for (const path of message.sources) {
				job?.onSource?.(path);
			}
			return;
		}
		jobs.delete(message.id);
		if (message.error === undefined) {
			job?.resolve();
		} else {
			job?.reject(new Error(message.error));
		}
	};
	worker.onerror = (error) => {
		worker.terminate();
		compiler = undefined;
		for (const job of jobs.values()) {
			job.reject(error);
		}
		jobs.clear();
	};
	return worker;
}

/**
 * Packs scripts of the open project, with all that they import, into one file that the page can load.
 * Rejects with the bundler's text, which names file and line. Without an open project nothing happens.
 */
export function compileScript({ entryPoints, outfile, onTransformSource }: CompileScriptOptions): Promise<void> {
	if (!projectConfiguration.path) {
		return Promise.resolve();
	}
	const projectFolder = paths.dirname(projectConfiguration.path);
	compiler ??= startCompiler();
	const id = ++lastId;
	const request: CompileRequest = { id, entryPoints, outfile, projectFolder, tellsSources: onTransformSource !== undefined };
	return new Promise((resolve, reject) => {
		jobs.set(id, { onSource: onTransformSource, resolve, reject });
		compiler!.postMessage(request);
	});
}

/** Compiles one ".js" file of the project, to be run from the assets browser. Resolves with the path of the output. */
export async function compileScriptFromAssets(absolutePath: string): Promise<string> {
	const root = getProjectAssetsRootUrl();
	if (!root || !projectConfiguration.path) {
		throw new Error(`${absolutePath} can't be compiled: no project is open.`);
	}
	const folder = await ensureTemporaryDirectoryExists(projectConfiguration.path);
	const name = absolutePath.replace(root, "").replace("/", "_").replace(/\.js$/, ".cjs");
	const outfile = paths.join(folder, "scripts", name);
	await compileScript({ entryPoints: [absolutePath], outfile });
	return outfile;
}
