import { chooseFirstVersion, parseJsonFile } from "desktop-shell/json";
import { files } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import type { ProjectFile } from "./save/project-file.ts";

/** The valid plug-ins in a project file, which may have been edited by hand. */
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

/** `readText`: the dashboard does without the code that merges what git could not. */
export async function readProjectFile(path: string, readText = files.readText): Promise<Partial<ProjectFile>> {
	const text = await readText(path);
	const project = parseProject(text);
	if (!project) {
		parseJsonFile(path, chooseFirstVersion(text)); // says what is wrong
		throw new Error(`${path} is not a project file.`);
	}
	return project;
}
