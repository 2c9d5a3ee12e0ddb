import { parentPort } from "node:worker_threads";
import type { CompileMessage, CompileRequest } from "../../tools/compile-script.ts";
import { bundleScripts } from "../../tools/workers/bundle-scripts.ts";

// Serves one page for as long as it lives: the bundler stays started between two compilations.

const tell = (message: CompileMessage) => parentPort!.postMessage(message);

parentPort?.on("message", async ({ id, tellsSources, ...request }: CompileRequest) => {
	// Told in bundles: a project reads thousands of files.
	let sources: string[] = [];
	const tellSources = () => {
		tell({ id, sources });
		sources = [];
	};
	const noteSource = (path: string) => {
		if (sources.push(path) === 1) {
			setTimeout(tellSources, 16);
		}
	};
	try {
		await bundleScripts(request, tellsSources ? noteSource : undefined);
		if (sources.length > 0) {
			tellSources();
		}
		tell({ id, isDone: true });
	} catch (error) {
		tell({ id, isDone: true, error: error instanceof Error ? error.message : String(error) });
	}
});
