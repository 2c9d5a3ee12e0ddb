import { chooseFirstVersion, parseJsonFile } from "desktop-shell/json";
import { files } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import type { ProjectFile } from "./save/project-file.ts";

/** Two people who worked in different scenes always conflict in this file: the project opens with the first version. */
export async function readProjectFile(path: string): Promise<Partial<ProjectFile>> {
	const project = parseJsonFile(path, chooseFirstVersion(await files.readText(path)));
	if (!isRecord(project)) {
		throw new Error(`${path} is not a project file.`);
	}
	return project;
}
