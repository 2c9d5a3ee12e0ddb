// The command "korvale-editor-cli": generates a project's game without the editor, and uploads it.
//
//     korvale-editor-cli pack [folder] [--optimize] [--merge-geometries] [--merge-decals]
//     korvale-editor-cli upload [folder]
import { readFile } from "node:fs/promises";
import { resolve } from "node:path";
import { parseArgs } from "node:util";
import { CancellationToken } from "korvale-editor-cli";
import type { EditorWindow } from "../../../editor/editor-window.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { uploadProject } from "../../../tools/workers/upload.ts";
import { packProject } from "../pack.ts";
import { findProjectFile } from "./find-project-file.ts";

const usage = "korvale-editor-cli pack [folder] [--optimize] [--merge-geometries] [--merge-decals]\nkorvale-editor-cli upload [folder]";

/** Prints what the editor shows on its console, and its settings are those of the project file. */
function createConsoleWindow(projectPath: string, settings: object): EditorWindow {
	// Prints the first message at once and gives back a handle like that of a progress entry. Of
	// the later states only those with `error` set are printed, the others are dropped.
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
	// The order decides which value wins. The texture quality is a default that the project file
	// may replace: with "slow" in the file, the state has "slow". What follows the spread can't be
	// replaced, so plugins that the file lists are left out.
	const state = { compressedTextureQuality: "very-fast", ...settings, plugins: [], projectPath, lastOpenedScenePath: null };
	return { state, props: {}, layout } as unknown as EditorWindow; // what packing uses
}

async function pack(folder: string, options: { optimize: boolean; mergeGeometries: boolean; mergeDecals: boolean }): Promise<void> {
	const projectPath = await findProjectFile(folder);
	// The whole process shares this object, so it is set before anything is packed.
	projectConfiguration.path = projectPath;
	const window = createConsoleWindow(projectPath, JSON.parse(await readFile(projectPath, "utf8")));
	const failures = await packProject(window, folder, {
		...options,
		cancellationToken: new CancellationToken(),
		onProgress() {},
		onStepChanged: (_, { message }) => console.log(message),
	});
	// Failures come back as a list when the run has ended. Throwing turns them into exit code 1,
	// by which a build script notices.
	if (failures.length > 0) {
		throw new Error(`Not everything could be generated: ${failures.length} failures.`);
	}
}

async function run(): Promise<void> {
	const isOff = { type: "boolean", default: false } as const;
	const { positionals, values } = parseArgs({
		allowPositionals: true,
		options: { optimize: isOff, "merge-geometries": isOff, "merge-decals": isOff },
	});
	// `pack` alone works on the current folder.
	const [work, folder = "."] = positionals;
	// Paths are put together with "/" from here on, as in `findProjectFile`, also on Windows.
	const projectFolder = resolve(folder).replaceAll("\\", "/");
	if (work === "pack") {
		const { optimize } = values;
		await pack(projectFolder, { optimize, mergeGeometries: values["merge-geometries"], mergeDecals: values["merge-decals"] });
	} else if (work === "upload") {
		await uploadProject({ projectFolder }, readFile, { onStepChanged: (_, { message }) => console.log(message) });
	} else {
		throw new Error(`Say what to do:\n${usage}`);
	}
}

// Exits explicitly in both cases, so that nothing which still keeps the event loop busy can hold
// the command open.
run().then(
	() => process.exit(0),
	(error) => {
		console.error(error instanceof Error ? error.message : error);
		process.exit(1);
	},
);
