import { parentPort } from "node:worker_threads";
import type { CompileReply, CompileRequest } from "../../tools/compile-script.ts";
import { reasonOf } from "../../tools/reason.ts";
import { bundleScripts } from "../../tools/workers/bundle-scripts.ts";

// Serves one page for as long as it lives: the bundler stays started between two compilations.

parentPort?.on("message", async ({ id, ...request }: CompileRequest) => {
	const reply: CompileReply = await bundleScripts(request).then(
		(sources) => ({ id, sources }),
		(error) => ({ id, error: reasonOf(error) }),
	);
	parentPort!.postMessage(reply);
});
