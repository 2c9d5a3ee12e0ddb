import { paths, type ShellWorker, workers } from "desktop-shell/page";
import { ensureTemporaryDirectoryExists } from "../project.ts";
import { getProjectAssetsRootUrl, projectConfiguration } from "../project-configuration.ts";
import { executeSimpleWorker } from "../worker.ts";
import type { BundleRequest } from "./bundle-scripts.ts";

export interface CompileScriptOptions extends Omit<BundleRequest, "projectFolder" | "forInspector"> {
	/** Told of each source file that went in. */
	onTransformSource?: (absolutePath: string) => void;
}

export interface CompileRequest extends BundleRequest {
	id: number;
}

export type CompileReply = { id: number; sources: string[] } | { id: number; error: string };

let compiler: ShellWorker | undefined;
let lastId = 0;

/**
 * Packs scripts of the open project, with all that they import, into one file that the page can load.
 * Rejects with the bundler's text, which names file and line. Without an open project nothing happens.
 */
export async function compileScript({ onTransformSource, ...options }: CompileScriptOptions): Promise<void> {
	if (!projectConfiguration.path) {
		return;
	}
	compiler ??= workers.start("compile");
	const projectFolder = paths.dirname(projectConfiguration.path);
	const request: CompileRequest = { ...options, id: ++lastId, projectFolder };
	let reply: CompileReply;
	try {
		reply = await executeSimpleWorker<CompileReply>(compiler, request);
	} catch (error) {
		// The worker died; the next compilation starts another.
		compiler = undefined;
		throw error;
	}
	if ("error" in reply) {
		throw new Error(reply.error);
	}
	for (const source of reply.sources) {
		onTransformSource?.(source);
	}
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
