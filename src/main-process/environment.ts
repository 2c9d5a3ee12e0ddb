import { readdirSync, readFileSync, statSync } from "node:fs";
import { userInfo } from "node:os";
import { dirname, join } from "node:path";
import { parseEnv } from "node:util";
import type { Installation } from "./installation.ts";

/** The only variables that a file in the working folder may set. Others in it are meant for other programs. */
const takenFromFile = ["DEBUG", "SKETCHFAB_CLIENT_ID", "EDITOR_TOOLS_URL"];

function liesInProject(folder: string): boolean {
	const isProject = readdirSync(folder).some((name) => name.endsWith(".kvleditor") && name !== ".kvleditor");
	return isProject || (dirname(folder) !== folder && liesInProject(dirname(folder)));
}

/**
 * Reads the ".env" file of the working folder, unless the folder is in a project: a project's file contains upload secrets, which
 * every terminal and agent would inherit.
 */
function loadEnvironmentFile(folder: string, environment: NodeJS.ProcessEnv): void {
	const file = join(folder, ".env");
	if (!statSync(file, { throwIfNoEntry: false })?.isFile() || liesInProject(folder)) {
		return;
	}
	const values = parseEnv(readFileSync(file, "utf8"));
	for (const name of takenFromFile) {
		if (values[name] && environment[name] === undefined) {
			environment[name] = values[name];
		}
	}
}

function findLoginShell(): string | null {
	try {
		return userInfo().shell;
	} catch {
		return null; // in containers, the user id may belong to no account
	}
}

/** Sets the environment variables that the application and its windows rely on. Windows inherit them. */
export function prepareEnvironment(
	workingFolder: string,
	isPackaged: boolean,
	{ sketchfabClientId, materialSnippets, helpPages, marketplaces }: Installation,
	environment: NodeJS.ProcessEnv = process.env,
): void {
	try {
		loadEnvironmentFile(workingFolder, environment);
	} catch {
		// The application starts even if the file can't be read.
	}
	if (process.platform !== "win32") {
		// May be missing when the application is started from the desktop, and terminals need it.
		environment.SHELL ||= findLoginShell() || "/bin/sh";
	} else {
		// PowerShell 7 sets it for its own modules. The system's PowerShell, which shows dialogs and keeps secrets, can't load those.
		delete environment.PSModulePath;
	}
	if (!isPackaged) {
		environment.DEBUG ??= "true";
	}
	if (sketchfabClientId) {
		environment.SKETCHFAB_CLIENT_ID ??= sketchfabClientId;
	}
	if (helpPages) {
		environment.HELP_PAGES ??= JSON.stringify(helpPages);
	}
	if (marketplaces) {
		environment.MARKETPLACES ??= JSON.stringify(marketplaces);
	}
	if (materialSnippets) {
		environment.MATERIAL_SNIPPETS ??= materialSnippets;
	}
}
