import { chooseFirstVersion, parseJsonFile } from "desktop-shell/json";
import { files } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import type { ProjectFile } from "./save/project-file.ts";

/** The valid plug-ins in a project file, which may have been edited by hand. */
export const listPlugins = ({ plugins }: { plugins?: unknown }): ProjectFile["plugins"] =>
	Array.isArray(plugins) ? plugins.filter((plugin) => typeof plugin?.nameOrPath === "string") : [];

/** `readText`: the dashboard does without the code that merges what git could not. */
export async function readProjectFile(path: string, readText = files.readText): Promise<Partial<ProjectFile>> {
	const project = parseJsonFile(path, chooseFirstVersion(await readText(path)));
	if (!isRecord(project)) {
		throw new Error(`${path} is not a project file.`);
	}
	return project;
}
