import { chooseFirstVersion, parseJsonFile } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import { mergeConflicts } from "./git/merge-conflicts.ts";
import type { ProjectFile } from "./save/project-file.ts";

/** Those of a file that anybody may have written. */
export const listPlugins = ({ plugins }: { plugins?: unknown }): ProjectFile["plugins"] =>
	Array.isArray(plugins) ? plugins.filter((plugin) => typeof plugin?.nameOrPath === "string") : [];

/** Null when it can't be read. */
export function parseProject(text: string): Partial<ProjectFile> | null {
	try {
		const content: unknown = JSON.parse(chooseFirstVersion(text));
		return isRecord(content) ? content : null;
	} catch {
		return null;
	}
}

/** Merged, if git could not do it. */
export async function readProjectText(path: string, log: Pick<Console, "log" | "warn"> = console): Promise<string> {
	const text = await files.readText(path);
	if (chooseFirstVersion(text) === text) {
		return text;
	}
	await mergeConflicts(paths.dirname(path), log);
	return files.readText(path);
}

export async function readProjectFile(path: string, log?: Pick<Console, "log" | "warn">): Promise<Partial<ProjectFile>> {
	const text = await readProjectText(path, log);
	const project = parseProject(text);
	if (!project) {
		parseJsonFile(path, chooseFirstVersion(text)); // says what is wrong
		throw new Error(`${path} is not a project file.`);
	}
	return project;
}
