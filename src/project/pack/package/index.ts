import { application, paths } from "desktop-shell/page";
import type { Operations, WorkerMethods } from "korvale-editor-cli";
import type { EditorWindow } from "../../../editor/editor-window.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { askMainProcess } from "../../../tools/window-messages.ts";
import { executeSimpleWorker, loadWorker } from "../../../tools/worker.ts";
import { type ProjectSettings, pickProjectSettings } from "../../project-settings.ts";
import { readProjectFile } from "../../read-project-file.ts";
import { packProject } from "../pack.ts";
import { uploadGame } from "../upload/upload-game.ts";
import { findProjectFile } from "./find-project-file.ts";

// What "korvale-editor-cli" is to projects and plug-ins: in the editor this very module, elsewhere an archive that
// scripts/pack-korvale-packages.mjs makes of it. There, page.ts beside it stands in for the window.

export * from "korvale-editor-cli";

const workerMethods: WorkerMethods = { loadWorker, executeSimpleWorker };

export const overrideWorkerMethods: Operations["overrideWorkerMethods"] = (methods) => void Object.assign(workerMethods, methods);

/** The game was made, but lacks something; with `lacksParts` a scene, or a file that nobody was told of. */
export class IncompleteGameError extends Error {
	constructor(
		reasons: readonly string[],
		readonly lacksParts: boolean,
	) {
		super(`Not everything could be generated:\n${reasons.join("\n")}`);
	}
}

const toFolder = (path: string) => path.replaceAll("\\", "/").replace(/(?<=.)\/+$/, "");

export const pack: Operations["pack"] = async (path, options = {}) => {
	const folder = toFolder(path);
	const projectPath = await findProjectFile(folder);
	await askMainProcess("main:prepare-project", projectPath);
	const openPath = projectConfiguration.path;
	if (openPath && openPath !== projectPath) {
		throw new Error(`${folder} can't be packed while ${paths.dirname(openPath)} is open here.`);
	}
	projectConfiguration.path = projectPath;
	try {
		const window = createConsoleWindow(projectPath, await readProjectFile(projectPath));
		const lacking = { scenes: [], files: [] };
		const failures = await packProject(window, folder, options, lacking);
		// Nobody reads the lines of a build server. Scripts that were renamed without the editor are the usual case,
		// and files that its clone doesn't fetch from Git LFS.
		const untold = application.env["CI"] ? lacking.files : [];
		if (failures.length + untold.length > 0) {
			throw new IncompleteGameError([...new Set([...failures, ...untold])], lacking.scenes.length + untold.length > 0);
		}
	} finally {
		if (!openPath) {
			projectConfiguration.path = null;
		}
	}
};

export const s3: Operations["s3"] = async (path, options = {}) => {
	if (!options.noPack) {
		const { onProgress, ...packing } = options;
		await pack(path, packing);
	}
	await uploadGame(toFolder(path), options, workerMethods.loadWorker);
};

/** Prints what the editor shows on its console, and its settings are those of the project file. */
function createConsoleWindow(projectPath: string, project: Partial<ProjectSettings>): EditorWindow {
	const progress = async (message: unknown) => {
		console.log(String(message));
		return { setState: ({ message, error }: { message?: string; error?: boolean }) => (error ? console.error(message) : undefined) };
	};
	const layout = {
		selectTab() {},
		preview: {},
		console: {
			log() {},
			warn: (message: unknown) => console.warn(String(message)),
			error: (message: unknown) => console.error(String(message)),
			progress,
		},
	};
	const state = { ...pickProjectSettings(project), plugins: [], projectPath, lastOpenedScenePath: null };
	return { state, props: {}, layout } as unknown as EditorWindow; // what packing uses
}
