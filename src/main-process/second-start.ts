import { resolve } from "node:path";
import { getFilePathArgument } from "../tools/command-line.ts";
import type { Application } from "./application.ts";
import { openDashboard } from "./dashboard.ts";
import { openProject } from "./projects.ts";
import { deliverSchemeAddress } from "./sign-in.ts";

export interface Start {
	commandLine: string[];
	workingFolder: string;
}

/** The project file of a command line, as an absolute path with "/" separators. */
export function readProjectArgument({ commandLine, workingFolder }: Start): string | null {
	const argument = getFilePathArgument(commandLine);
	return argument && resolve(workingFolder, argument).replaceAll("\\", "/");
}

/** Another start with the same profile has handed over its command line and ended. */
export async function takeOverSecondStart(application: Application, start: Start): Promise<void> {
	const address = start.commandLine.find((argument) => argument.startsWith("korvale-editor://"));
	const projectFile = address ? null : readProjectArgument(start);
	if (address) {
		await deliverSchemeAddress(address);
	} else if (projectFile) {
		await openProject(application, projectFile);
	}
	if (process.platform === "darwin") {
		await openDashboard(application);
	}
}
