import { files, paths } from "desktop-shell/page";
import { ensureTemporaryDirectoryExists } from "../../../../tools/project.ts";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import { isProjectTrusted } from "../../../../tools/project-trust.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import {
	readScriptProperties,
	type ScriptProperty,
	type ScriptReader,
	type ShownProperties,
} from "../../../../tools/scripts/read-properties.ts";
import type { EditorWindow } from "../../../editor-window.ts";

interface CachedScript {
	/** When the source was last changed. */
	time: number;
	/** Null: it has no visible properties. */
	output: ScriptProperty[] | null;
}

/** By the source's absolute path. A script is compiled once after each change of its file, however many objects use it. */
export const cachedScripts = new Map<string, CachedScript>();

/** By source and time, so that simultaneous requests share one compilation. */
const searches = new Map<string, Promise<CachedScript | undefined>>();

/** The visible properties of a script in its present version; undefined after an error, which the console explains. */
export async function findScriptProperties(editor: EditorWindow, key: string, sourcePath: string): Promise<CachedScript | undefined> {
	const project = projectConfiguration.path;
	const time = (await files.stat(sourcePath))?.modified;
	if (!project || time === undefined || !(await isProjectTrusted(paths.dirname(project)))) {
		return undefined;
	}
	const cached = cachedScripts.get(sourcePath);
	if (cached?.time === time) {
		return cached;
	}
	const name = `${time} ${sourcePath}`;
	const search = searches.get(name) ?? compile(editor, project, key, sourcePath, time).finally(() => searches.delete(name));
	searches.set(name, search);
	return search;
}

/** Compiles the script and runs it to find them. Rejects with the bundler's message. */
export async function readProperties(project: string, key: string, sourcePath: string, read?: ScriptReader): Promise<ShownProperties> {
	const folder = await ensureTemporaryDirectoryExists(project);
	return readScriptProperties(sourcePath, paths.join(folder, "scripts", `${key.replaceAll("/", "_")}.cjs`), read);
}

async function compile(editor: EditorWindow, project: string, key: string, sourcePath: string, time: number) {
	try {
		const { output, problem } = await readProperties(project, key, sourcePath);
		if (problem) {
			editor.layout.console.error(`The properties of the script "${key}" can't be shown: ${problem}`);
		}
		const found = { time, output };
		cachedScripts.set(sourcePath, found);
		return found;
	} catch (error) {
		editor.layout.console.error(`An unexpected error occurred while compiling the script:\n ${reasonOf(error)}`);
		return undefined;
	}
}
