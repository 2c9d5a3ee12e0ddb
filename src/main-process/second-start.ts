import { resolve } from "node:path";
import { followLinks } from "desktop-shell/main";
import { getFilePathArgument, isSchemeUrl } from "../tools/command-line.ts";
import { followProjectLink } from "../tools/project-link.ts";
import type { Application } from "./application.ts";
import { openDashboard } from "./dashboard.ts";
import { findProjectFile, openProject } from "./projects.ts";
import { deliverSchemeUrl } from "./sign-in.ts";

export interface Start {
	commandLine: string[];
	workingFolder: string;
}

/** The project file of a command line, as an absolute path with "/" separators. */
export async function readProjectArgument({ commandLine, workingFolder }: Start): Promise<string | null> {
	const argument = getFilePathArgument(commandLine);
	return argument && followProjectLink(resolve(workingFolder, argument).replaceAll("\\", "/"), followLinks);
}

/** The application was started again with the same profile. The second process has passed on its command line and ended. */
export async function takeOverSecondStart(application: Application, start: Start): Promise<void> {
	const url = start.commandLine.find(isSchemeUrl);
	const argument = url ? null : await readProjectArgument(start);
	const projectFile = argument && (await findProjectFile(application, argument));
	if (url) {
		await deliverSchemeUrl(url);
	} else {
		await showWindow(application, projectFile);
	}
	if (process.platform === "darwin") {
		await openDashboard(application);
	}
}

/** Brings the window of the project to the front, or the last used one. */
async function showWindow(application: Application, projectFile: string | null): Promise<void> {
	const { shell, editorWindows, shownProjects } = application;
	if (projectFile && !application.openedProjects.includes(projectFile)) {
		await openProject(application, projectFile);
		return;
	}
	const shown = editorWindows.find((window) => projectFile !== null && shownProjects.get(window) === projectFile);
	const window = shown ?? shell.focusedWindow() ?? shell.windows().at(-1);
	await window?.focus();
}
