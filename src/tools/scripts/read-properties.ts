import { paths, workers } from "desktop-shell/page";
import { withProjectLock } from "../project-lock.ts";
import { reasonOf } from "../reason.ts";
import { executeSimpleWorker } from "../worker.ts";
import type { ScriptProperty } from "./extract-properties.ts";

export type { ScriptProperty } from "./extract-properties.ts";

export type ScriptWorkerMessage =
	/** Packs a script with all that it imports into one module. */
	| { action: "compile"; srcAbsolutePath: string; outputAbsolutePath: string }
	/** Runs that module to learn which properties the script shows. */
	| { action: "extract"; outputAbsolutePath: string; code?: string | undefined };

/** `code`: that of the module, if the project can only be read. */
export type CompileScriptReply = { success: true; sources: string[]; code?: string | undefined } | { success: false; error: string };

/** A script may loop for ever, or end the thread in which it runs. */
const scriptTimeout = 30;

/** Waits for the work of a script, but not without end. `end` is called in any case. */
export async function waitForScript<T>(work: Promise<T>, end: () => void): Promise<T> {
	let timer: ReturnType<typeof setTimeout> | undefined;
	const late = new Promise<never>((_, reject) => {
		timer = setTimeout(() => reject(new Error(`It didn't finish within ${scriptTimeout} seconds.`)), scriptTimeout * 1000);
	});
	try {
		return await Promise.race([work, late]);
	} finally {
		clearTimeout(timer);
		end();
	}
}

function ask<T>(message: ScriptWorkerMessage): Promise<T> {
	const worker = workers.start("script");
	return waitForScript(executeSimpleWorker<T>(worker, message), () => worker.terminate());
}

export interface ShownProperties {
	/** Null: the script shows none. */
	output: ScriptProperty[] | null;
	/** Why the properties are unknown: the script failed while it was loaded, never ended, or terminated the worker. */
	problem?: string;
}

/** `sources`: the script, and all files of the project that it imports. */
export type ReadScript = ShownProperties & { sources: string[] };

/** Runs a compiled script to find out which properties it shows. Rejects if that isn't possible. `code`: if it has no file. */
export type ScriptReader = (compiledPath: string, code?: string) => Promise<ShownProperties>;

/** In a thread that has files and network, as a game has them in the editor. */
const readInThread: ScriptReader = (outputAbsolutePath, code) => ask({ action: "extract", outputAbsolutePath, code });

/** Learns which properties a script shows. Rejects with the bundler's text when it can't be compiled. */
export function readScriptProperties(
	srcAbsolutePath: string,
	outputAbsolutePath: string,
	read: ScriptReader = readInThread,
): Promise<ReadScript> {
	// Two scripts can have the same compiled file ("a/b.ts" and "a_b.ts"), which then holds one after the other.
	return withProjectLock(paths.dirname(outputAbsolutePath), paths.basename(outputAbsolutePath), async () => {
		const compiled = await ask<CompileScriptReply>({ action: "compile", srcAbsolutePath, outputAbsolutePath });
		if (!compiled.success) {
			throw new Error(compiled.error);
		}
		const shown = await read(outputAbsolutePath, compiled.code).catch(
			(error): ShownProperties => ({ output: null, problem: reasonOf(error) }),
		);
		return { ...shown, sources: compiled.sources };
	});
}
