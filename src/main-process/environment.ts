import { readdirSync, readFileSync, statSync } from "node:fs";
import { userInfo } from "node:os";
import { dirname, join } from "node:path";
import { parseEnv } from "node:util";
import type { Installation } from "./installation.ts";

/** All that a file in the working folder may set: the rest of it is none of the editor's business. */
const takenFromFile = ["DEBUG", "SKETCHFAB_CLIENT_ID", "EDITOR_TOOLS_URL"];

function liesInProject(folder: string): boolean {
	const isProject = readdirSync(folder).some((name) => name.endsWith(".kvleditor") && name !== ".kvleditor");
	return isProject || (dirname(folder) !== folder && liesInProject(dirname(folder)));
}

/**
 * Reads the ".env" of the working folder. A project's own file is left alone: it holds upload secrets, which would reach
 * every terminal and agent.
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
		return null; // containers run programs under numbers that no account has
	}
}

/** Sets what the application and its windows rely on. Windows inherit it. */
export function prepareEnvironment(
	workingFolder: string,
	isPackaged: boolean,
	{ sketchfabClientId, materialSnippets, marketplaces }: Installation,
	environment: NodeJS.ProcessEnv = process.env,
): void {
	try {
		loadEnvironmentFile(workingFolder, environment);
	} catch {
		// An unreadable file is no reason not to start.
	}
	if (process.platform !== "win32") {
		// A start from the desktop may lack it, and without it no terminal works.
		environment.SHELL ||= findLoginShell() || "/bin/sh";
	}
	if (!isPackaged) {
		environment.DEBUG ??= "true";
	}
	if (sketchfabClientId) {
		environment.SKETCHFAB_CLIENT_ID ??= sketchfabClientId;
	}
	if (marketplaces) {
		environment.MARKETPLACES ??= JSON.stringify(marketplaces);
	}
	if (materialSnippets) {
		environment.MATERIAL_SNIPPETS ??= materialSnippets;
	}
}
