import { dirname, join, sep } from "node:path";
import { parentPort } from "node:worker_threads";
import { isProjectTrusted, readText, resolveToWrite } from "desktop-shell/worker";
import { reasonOf } from "../reason.ts";
import { bundleScripts } from "./bundle-scripts.ts";
import { extractProperties } from "./extract-properties.ts";
import type { CompileScriptReply, ScriptWorkerMessage, ShownProperties } from "./read-properties.ts";
import { prepareRequire } from "./script-modules.ts";

// Serves one request and ends: whatever a script does to its globals goes with them.

async function compile(srcAbsolutePath: string, outputAbsolutePath: string): Promise<CompileScriptReply> {
	if (!isProjectTrusted) {
		throw new Error("The project is not trusted, so its scripts don't run.");
	}
	const outfile = await resolveToWrite(outputAbsolutePath);
	// Compiled scripts lie in a folder of the project's temporary folder.
	const projectFolder = join(dirname(outputAbsolutePath), "../..");
	let code: string | undefined;
	const onRefused = (text: string) => {
		code = text;
	};
	const sources = await bundleScripts({ entryPoints: [srcAbsolutePath], outfile, projectFolder, forInspector: true, onRefused });
	// Packages only change when they are installed, and have thousands of files.
	const own = sources.map((path) => path.replaceAll(sep, "/")).filter((path) => !path.includes("/node_modules/"));
	return { success: true, sources: own, code };
}

async function extract(path: string, compiled?: string): Promise<ShownProperties> {
	if (!isProjectTrusted) {
		return { output: null };
	}
	try {
		const code = compiled ?? (await readText(path));
		return { output: extractProperties(code, path, await prepareRequire(code, path)) };
	} catch (error) {
		return { output: null, problem: reasonOf(error) };
	}
}

// A constructor may have begun to load something, which fails here.
process.on("unhandledRejection", () => {});

parentPort?.once("message", async (message: ScriptWorkerMessage) => {
	if (message.action === "compile") {
		const fail = (error: unknown): CompileScriptReply => ({ success: false, error: reasonOf(error) });
		parentPort!.postMessage(await compile(message.srcAbsolutePath, message.outputAbsolutePath).catch(fail));
	} else if (message.action === "extract") {
		parentPort!.postMessage(await extract(message.outputAbsolutePath, message.code));
	}
});
