import { files, paths, system } from "desktop-shell/page";
import { temporaryDirectoryName } from "../tools/project.ts";

// Coding agents keep their scripts in the project for as long as they work. What they have built lives in the scenes.

/** Beside the project file. The assets browser never shows it. */
export const agentDataDirectoryName = "agentdata";

/** The tool server leaves this file in the folder that it makes. A folder of the same name without it is the user's. */
export const agentDataMarkerName = ".made-for-agents";

const folderOf = (projectPath: string) => paths.dirname(projectPath.replaceAll("\\", "/"));

export const getAgentDataDirectory = (projectPath: string): string => paths.join(folderOf(projectPath), agentDataDirectoryName);

/** Holds the scripts in the form that runs. */
export const getAgentScriptsBuildDirectory = (projectPath: string): string =>
	paths.join(folderOf(projectPath), temporaryDirectoryName, "agent-scripts");

const lockOf = (projectPath: string) => `agent data of ${folderOf(projectPath)}`;

/**
 * Keeps the agents' data until the returned function is called. A window whose agent has finished must not remove what another
 * window's agent still uses.
 */
export function keepAgentData(projectPath: string): () => Promise<void> {
	let end = () => {};
	const working = new Promise<void>((resolve) => (end = resolve));
	const ended = navigator.locks.request(lockOf(projectPath), { mode: "shared" }, () => working);
	return () => {
		end();
		return ended;
	};
}

/** Leaves what is locked or still used by an agent: a later call removes it. */
export async function removeAgentData(projectPath?: string | null): Promise<void> {
	if (!projectPath) {
		return;
	}
	const remove = (folder: string) => files.removeTree(folder, folderOf(projectPath));
	await navigator.locks.request(lockOf(projectPath), { ifAvailable: true }, async (lock) => {
		if (lock) {
			await Promise.allSettled([
				removeData(getAgentDataDirectory(projectPath), remove),
				remove(getAgentScriptsBuildDirectory(projectPath)),
			]);
		}
	});
}

async function removeData(folder: string, remove: (folder: string) => Promise<void>): Promise<void> {
	if (await files.exists(paths.join(folder, agentDataMarkerName))) {
		await remove(folder);
	} else if (await files.exists(folder)) {
		system.trash([folder]);
	}
}
