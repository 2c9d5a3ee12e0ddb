import { parentPort } from "node:worker_threads";
import { reasonOf } from "../reason.ts";
import { bundleScripts } from "./bundle-scripts.ts";
import type { CompileReply, CompileRequest } from "./compile-script.ts";

// Serves one page for as long as it lives: the bundler keeps running between two compilations.

parentPort?.on("message", async ({ id, ...request }: CompileRequest) => {
	const reply: CompileReply = await bundleScripts(request).then(
		(sources) => ({ id, sources }),
		(error) => ({ id, error: reasonOf(error) }),
	);
	parentPort!.postMessage(reply);
});
