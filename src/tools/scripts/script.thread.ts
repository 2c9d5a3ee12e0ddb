import { dirname, join } from "node:path";
import { parentPort } from "node:worker_threads";
import { isProjectTrusted, readText, resolveToWrite } from "desktop-shell/worker";
import { reasonOf } from "../reason.ts";
import { bundleScripts } from "./bundle-scripts.ts";
import { extractProperties } from "./extract-properties.ts";
import type { CompileScriptReply, ScriptWorkerMessage, ShownProperties } from "./read-properties.ts";
import { prepareRequire } from "./script-modules.ts";

// Serves one request and ends: whatever a script does to its globals goes with them.

async function compile(srcAbsolutePath: string, outputAbsolutePath: string) {
	if (!isProjectTrusted) {
		throw new Error("The project is not trusted, so its scripts don't run.");
	}
	const outfile = await resolveToWrite(outputAbsolutePath);
	// Compiled scripts lie in a folder of the project's temporary folder.
	const projectFolder = join(dirname(outputAbsolutePath), "../..");
	await bundleScripts({ entryPoints: [srcAbsolutePath], outfile, projectFolder, forInspector: true });
}

async function extract(path: string): Promise<ShownProperties> {
	if (!isProjectTrusted) {
		return { output: null };
	}
	try {
		const code = await readText(path);
		return { output: extractProperties(code, path, await prepareRequire(code, path)) };
	} catch (error) {
		return { output: null, problem: reasonOf(error) };
	}
}

parentPort?.once("message", async (message: ScriptWorkerMessage) => {
	if (message.action === "compile") {
		const reply: CompileScriptReply = await compile(message.srcAbsolutePath, message.outputAbsolutePath).then(
			() => ({ success: true }),
			(error) => ({ success: false, error: reasonOf(error) }),
		);
		parentPort!.postMessage(reply);
	} else if (message.action === "extract") {
		parentPort!.postMessage(await extract(message.outputAbsolutePath));
	}
});
