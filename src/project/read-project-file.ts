import { chooseFirstVersion, chooseSecondVersion, parseJsonFile } from "desktop-shell/json";
import { files } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import type { ProjectFile } from "./save/project-file.ts";

type Plugins = ProjectFile["plugins"];

/** Those of a file that anybody may have written. */
export const listPlugins = ({ plugins }: { plugins?: unknown }): Plugins =>
	Array.isArray(plugins) ? plugins.filter((plugin) => typeof plugin?.nameOrPath === "string") : [];

/**
 * Null when it can't be read. Two people who worked in different scenes always conflict in this file: the first version counts, and the
 * plug-ins of both, for each has added his own.
 */
export function parseProject(text: string): Partial<ProjectFile> | null {
	const [project, other] = [chooseFirstVersion(text), chooseSecondVersion(text)].map(parse);
	if (!project || !other) {
		return project ?? null;
	}
	const plugins = listPlugins(project);
	const added = listPlugins(other).filter(({ nameOrPath }) => !plugins.some((plugin) => plugin.nameOrPath === nameOrPath));
	return added.length > 0 ? { ...project, plugins: [...plugins, ...added] } : project;
}

function parse(text: string): Partial<ProjectFile> | null {
	try {
		const content: unknown = JSON.parse(text);
		return isRecord(content) ? content : null;
	} catch {
		return null;
	}
}

export async function readProjectFile(path: string): Promise<Partial<ProjectFile>> {
	const text = await files.readText(path);
	const project = parseProject(text);
	if (!project) {
		parseJsonFile(path, chooseFirstVersion(text)); // says what is wrong
		throw new Error(`${path} is not a project file.`);
	}
	return project;
}
