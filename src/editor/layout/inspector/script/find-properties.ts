import { files, paths } from "desktop-shell/page";
import { ensureTemporaryDirectoryExists } from "../../../../tools/project.ts";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import { isProjectTrusted } from "../../../../tools/project-trust.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import {
	type ReadScript,
	readScriptProperties,
	type ScriptProperty,
	type ScriptReader,
} from "../../../../tools/scripts/read-properties.ts";
import type { EditorWindow } from "../../../editor-window.ts";

interface CachedScript {
	/** The script with all of the project's files that it imports, and when they were last changed. */
	sources: string[];
	times: string;
	/** Null: it has no visible properties. */
	output: ScriptProperty[] | null;
}

/** By the source's absolute path. A script is compiled once after each change of its sources, however many objects use it. */
export const cachedScripts = new Map<string, CachedScript>();

/** By script and times, so that simultaneous requests share one compilation. */
const searches = new Map<string, Promise<CachedScript | undefined>>();

const readTimes = (sources: readonly string[]) => Promise.all(sources.map(async (path) => (await files.stat(path))?.modified ?? 0));

/** The visible properties of a script in its present version; undefined after an error, which the console explains. */
export async function findScriptProperties(editor: EditorWindow, key: string, sourcePath: string): Promise<CachedScript | undefined> {
	const project = projectConfiguration.path;
	if (!project || !(await isProjectTrusted(paths.dirname(project)))) {
		return undefined;
	}
	const cached = cachedScripts.get(sourcePath);
	const times = String(await readTimes(cached?.sources ?? [sourcePath]));
	if (cached?.times === times) {
		return cached;
	}
	const name = `${times} ${sourcePath}`;
	const search = searches.get(name) ?? compile(editor, project, key, sourcePath).finally(() => searches.delete(name));
	searches.set(name, search);
	return search;
}

/** Compiles the script and runs it to find them. Rejects with the bundler's message. */
export async function readProperties(project: string, key: string, sourcePath: string, read?: ScriptReader): Promise<ReadScript> {
	const folder = await ensureTemporaryDirectoryExists(project);
	return readScriptProperties(sourcePath, paths.join(folder, "scripts", `${key.replaceAll("/", "_")}.cjs`), read);
}

async function compile(editor: EditorWindow, project: string, key: string, sourcePath: string) {
	const start = Date.now();
	try {
		const { output, problem, sources } = await readProperties(project, key, sourcePath);
		if (problem) {
			editor.layout.console.error(`The properties of the script "${key}" can't be shown: ${problem}`);
		}
		const times = await readTimes(sources);
		// What was saved meanwhile may have come too late.
		const found = { sources, times: times.some((time) => time >= start) ? "" : String(times), output };
		cachedScripts.set(sourcePath, found);
		return found;
	} catch (error) {
		editor.layout.console.error(`An unexpected error occurred while compiling the script:\n ${reasonOf(error)}`);
		return undefined;
	}
}
