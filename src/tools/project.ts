import { files, paths } from "desktop-shell/page";
import { ignoreRefusal } from "./reason.ts";

/** Folder beside the project file for what the editor derives from the project. */
export const temporaryDirectoryName = ".kvleditor";

/** Local-storage key of the dashboard's project list. */
export const projectsKey = "korvale-editor-dashboard-projects";

/** Creates the temporary folder beside a project file when it is missing, and returns its path. */
export async function ensureTemporaryDirectoryExists(projectAbsolutePath: string): Promise<string> {
	const folder = paths.join(paths.dirname(projectAbsolutePath), temporaryDirectoryName);
	await files.createFolder(folder).catch(ignoreRefusal);
	return folder;
}
