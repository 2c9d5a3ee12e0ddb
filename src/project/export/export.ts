import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import { CanceledError, type ExportCache, exportAssets, extractedTexturesFolder, type PackOptions } from "korvale-editor-cli";
import { findAssetFacts, isExportedAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isLfsPointer, lfsCommand } from "../../kinds/files/data-files.ts";
import { isPlaying } from "../../tools/activity.ts";
import { withProjectLock } from "../../tools/project-lock.ts";
import { reasonOf } from "../../tools/reason.ts";
import { noteWriting } from "../../tools/running-writes.ts";
import { endPreviews, tellSceneIsRead } from "../../tools/scene/animation-preview.ts";
import { hasUnsavedEdits } from "../../tools/undoredo.ts";
import { toast } from "../../ui/toaster.tsx";
import { findScenes } from "../find-scenes.ts";
import { mergeConflicts } from "../git/merge-conflicts.ts";
import { toJsonBlob } from "../json-blob.ts";
import { listFiles, mayBeUnread } from "../list-files.ts";
import { reloadChangedAssets } from "../reload/changed-assets.ts";
import { followMaterials } from "../reload/material-copies.ts";
import { completeLinks } from "../reload/scene-links.ts";
import { getExportedName, getExportFolder, getGamePath, isExportedName } from "./exported-scene.ts";
import { extractSceneTextures } from "./extract-textures.ts";
import { FileStates, toState } from "./file-states.ts";
import { ExportedGeometries } from "./geometries.ts";
import { listUnusedImages, optimizeAsset, prepareToRemoveScaled, removeOrphanedAssets } from "./optimize.ts";
import { lacksOthersChanges } from "./others-changes.ts";
import { type ExportedGame, noteGame } from "./outdated-games.ts";
import { showExportProgress } from "./progress.tsx";
import { createSceneRecord } from "./scene-record.ts";
import { handleExportScripts } from "./scripts.ts";
import { writeSplats } from "./splats.ts";

// Exports the open scene for its game: public/scene/<name>.korvale with a folder of geometry, the project's assets, and the index
// of its scripts. Steps that don't need the live scene are in the package korvale-editor-cli.

export interface ExportOptions {
	/** Images also get smaller and compressed copies, from which the game chooses. */
	optimize?: boolean;
	/** Includes scripts that are only meant for debugging. */
	debugMode?: boolean;
	/** Neither assets nor scripts. */
	sceneOnly?: boolean;
	/** The game keeps the scene as it was exported last. */
	exceptScene?: boolean;
	/** Shows no dialog, so that the user can go on working. */
	noDialog?: boolean;
	noProgress?: boolean;
}

/** Until the export of a saved scene has begun, or waits for a build. */
let beginning: Promise<unknown> = Promise.resolve();
/** Of this window, to export saved scenes: it waits for builds, or they wait for it. */
let turn: "coming" | "here" | null = null;
let last: Promise<boolean> = Promise.resolve(true);
/** An export of the scene alone that is still queued. It will read the scene as it is by then, so further requests can share it. */
let waiting: Promise<boolean> | null = null;

/** Runs one export at a time. Returns whether everything was exported; the console names what wasn't. */
export function exportProject(editor: EditorWindow, options: ExportOptions = {}): Promise<boolean> {
	if (options.sceneOnly && waiting) {
		return waiting;
	}
	const endWriting = noteWriting();
	const next = last
		.then(() => {
			waiting = null;
			return runExport(editor, options);
		})
		.finally(endWriting);
	waiting = options.sceneOnly ? next : waiting;
	last = next.catch(() => false);
	return next;
}

/**
 * Updates the game of a saved scene. That waits while any window builds the project. This window may close meanwhile: the next build
 * or Play makes that game anew.
 */
export function exportSavedScene(editor: EditorWindow): void {
	const begin = () => void exportProject(editor, { sceneOnly: true, noDialog: true, noProgress: true });
	if (turn) {
		turn === "here" && begin(); // else the export will read the scene as it is by then
		return;
	}
	turn = "coming";
	const endWriting = noteWriting();
	beginning = new Promise<unknown>((goOn) => {
		const run = async () => {
			turn = "here";
			begin();
			goOn(null);
			// Later saves join in.
			for (let done: unknown; done !== last; ) {
				done = last;
				await done;
			}
			turn = null;
		};
		const giveUp = () => {
			turn = null;
			goOn(null);
		};
		// There is a project, once it was saved.
		withProjectLock(paths.dirname(editor.state.projectPath!), "build", run, () => goOn(null)).catch(giveUp);
	}).finally(endWriting);
}

/** For callers that are about to dispose the scene, which a running export still reads. */
export const waitForRunningExport = (): Promise<unknown> => beginning.then(() => last);

/** The state of the game's file after the last export of the open scene. */
let lastGame: string | null = null;

async function readGameState(projectFolder: string, scenePath: string): Promise<string | null> {
	const path = getGamePath(projectFolder, scenePath);
	const info = await files.stat(path);
	return info && `${path} ${toState(info)}`;
}

/** False if the game is missing, or was replaced since: a build, for instance, makes it of what is saved. */
export async function isGameOfOpenScene(projectFolder: string, scenePath: string): Promise<boolean> {
	const present = await readGameState(projectFolder, scenePath);
	return present !== null && present === lastGame;
}

/** Another scene was opened meanwhile, so this one can't be exported any more. */
class SceneEndedError extends Error {}

async function runExport(editor: EditorWindow, options: ExportOptions): Promise<boolean> {
	const { projectPath, lastOpenedScenePath: scenePath } = editor.state;
	if (!projectPath || !scenePath) {
		return false;
	}
	if (options.sceneOnly && editor.layout.preview.loadedScenePath !== scenePath) {
		// The scene wasn't loaded completely. The save before this export has reported that.
		return false;
	}
	if (options.optimize) {
		// Compressing takes long, and the console shows the progress.
		editor.layout.selectTab("console");
	}
	const progress = await showExportProgress(editor, options);
	try {
		const projectFolder = paths.dirname(projectPath);
		if (!options.sceneOnly) {
			await mergeConflicts(projectFolder, editor.layout.console);
		}
		const isSceneComplete = options.exceptScene || (await exportOpenScene(editor, projectFolder, scenePath, options));
		if (options.sceneOnly) {
			// A project that runs beside the editor gets the scripts that were attached since. A played game writes its own list.
			if (!isPlaying()) {
				await handleExportScripts(editor, false, true);
			}
			return tellOutcome(isSceneComplete);
		}
		await warnOfNamesakes(editor, projectFolder, scenePath);
		await handleExportScripts(editor, options.debugMode);
		const areAssetsComplete = await copyAssets(editor, projectFolder, options, progress.show);
		const isComplete = tellOutcome(isSceneComplete && areAssetsComplete);
		if (isComplete && options.optimize) {
			toast.success("Project exported");
		}
		return isComplete;
	} catch (error) {
		if (error instanceof SceneEndedError) {
			return false;
		}
		console.error(error);
		editor.layout.console.error(`Error exporting project:\n ${reasonOf(error)}`);
		return tellOutcome(false);
	} finally {
		progress.end();
		tellSceneIsRead(editor);
	}
}

/** Its game shows the scene as the user sees it, which isn't always what the files hold. */
async function exportOpenScene(
	editor: EditorWindow,
	projectFolder: string,
	scenePath: string,
	{ sceneOnly }: ExportOptions,
): Promise<boolean> {
	const states = await new FileStates(projectFolder).read(scenePath);
	await reloadChangedAssets(editor, projectFolder);
	const hadEdits = hasUnsavedEdits(); // they may be undone meanwhile
	const isBehind = lacksOthersChanges(editor, !sceneOnly); // the save before this export has told
	const game = await exportSceneForGame(editor, projectFolder, scenePath);
	lastGame = await readGameState(projectFolder, scenePath);
	if (game) {
		await noteGame(scenePath, states, game, !hadEdits && !hasUnsavedEdits() && !(await isBehind));
	}
	return game?.isComplete ?? false;
}

function tellOutcome(isComplete: boolean): boolean {
	if (!isComplete) {
		toast.error("Error exporting project", { description: "The console says what is missing." });
	}
	return isComplete;
}

/** Null if the scene can't be exported; the console tells why. Call `noteGame` with what it returns. */
export async function exportSceneForGame(
	editor: EditorWindow,
	projectFolder: string,
	scenePath: string,
	{ mergeDecals = false, mergeGeometries = false }: PackOptions = {},
): Promise<ExportedGame | null> {
	const name = getExportedName(scenePath);
	const { console, preview } = editor.layout;
	const { scene } = preview;
	if (!scene || preview.loadedScenePath !== scenePath) {
		console.error(`"${paths.basename(scenePath)}" was not exported: it is not completely loaded. Its last export stays as it was.`);
		return null;
	}
	if (!isExportedName(name)) {
		console.error(`"${paths.basename(scenePath)}" can't be exported under the name "${name}". Give its folder another one.`);
		return null;
	}
	await completeLinks(editor);
	endPreviews(scene);
	followMaterials(scene);
	const target = getExportFolder(projectFolder);
	const folder = paths.join(target, name);
	await files.createFolder(folder);

	let isComplete = true;
	const geometries = new ExportedGeometries(folder, mergeGeometries);
	const stopWithScene = () => {
		if (scene.isDisposed) {
			throw new SceneEndedError();
		}
	};
	const record = await createSceneRecord(scene, projectFolder, geometries);
	stopWithScene();
	const extractedTextures = paths.join(target, extractedTexturesFolder);
	await files.createFolder(extractedTextures);
	const extracted = await extractSceneTextures(editor, record, extractedTextures);
	const present = await listFiles(folder);
	const tellFailure = (what: string) => (meshName: string, error: unknown) => {
		isComplete = false;
		console.error(`Export: Failed to write ${what} for mesh ${meshName}: ${reasonOf(error)}`);
	};
	await geometries.write(present, tellFailure("geometry"));
	const splatFiles = await writeSplats(scene, record, folder, present, tellFailure("gaussian splatting data"));
	stopWithScene();
	record.geometries = { vertexData: geometries.inline };
	await files.write(paths.join(target, `${name}.korvale`), await toJsonBlob(record));
	// Remove files that the scene no longer uses. Only now: the scene file that named them has just been replaced.
	await Promise.all(
		[...present.keys()]
			.filter((old) => !geometries.names.has(old) && !splatFiles.has(old))
			.map((old) => files.remove(paths.join(folder, old))),
	);
	return { extracted, mergeDecals, mergeGeometries, isComplete };
}

/** In games, "a.b.scene" and "a.c.scene" are both called "a". */
async function warnOfNamesakes({ layout }: EditorWindow, projectFolder: string, scenePath: string): Promise<void> {
	const name = getExportedName(scenePath);
	const { scenes, leftOut } = await findScenes(projectFolder);
	for (const other of [...scenes, ...leftOut].filter((folder) => folder !== scenePath && getExportedName(folder) === name)) {
		const names = [scenePath, other].map((folder) => `"${paths.relative(projectFolder, folder)}"`).join(" and ");
		layout.console.warn(`${names} have the same name in the game, "${name}": each export replaces the other.`);
	}
}

const namesOtherFiles = (name: string): boolean => findAssetFacts(name)?.namesOthers ?? false;

const listSome = (names: readonly string[]): string =>
	names.slice(0, 10).join(", ") + (names.length > 10 ? ` and ${names.length - 10} more` : "");

/** `pointers` takes the files that git has not fetched. */
export async function copyAssets(
	editor: EditorWindow,
	projectFolder: string,
	{ optimize, pvrTexToolAbsolutePath, cancellationToken }: PackOptions,
	onProgress: (done: number) => void,
	pointers: string[] = [],
): Promise<boolean> {
	let isComplete = true;
	/** Reason → files. With a full disk, thousands of files fail for the same reason. */
	const failures = new Map<string, string[]>();
	const cachePath = paths.join(projectFolder, "assets/.export-cache.json");
	const cache = await files.readJson<ExportCache>(cachePath).catch(() => ({}));
	const before = JSON.stringify(cache);
	const exportFolder = getExportFolder(projectFolder);
	const exportedAssets: string[] = [];
	const removeScaled = optimize
		? null
		: await prepareToRemoveScaled(paths.join(projectFolder, "assets"), paths.join(exportFolder, "assets"));
	const unused = optimize ? await listUnusedImages(projectFolder) : new Set();
	const copies = await exportAssets({
		projectFolder,
		files: {
			...files,
			listTree: listFiles,
			async copy(from, to) {
				cancellationToken?.check();
				await removeScaled?.(to);
				await files.copy(from, to);
				if (((await files.stat(to))?.size ?? 0) < 1024 && isLfsPointer(await files.readText(to))) {
					pointers.push(paths.relative(projectFolder, from));
				}
				const text = namesOtherFiles(from) ? await files.readText(to) : "";
				if (chooseFirstVersion(text) !== text) {
					await files.write(to, chooseFirstVersion(text)); // games can't read two versions
				}
			},
		},
		isExported: (name) => isExportedAsset(name) && !unused.has(paths.basename(name)),
		isRewritten: namesOtherFiles,
		cache,
		onProgress,
		onFailure(name, error) {
			isComplete = false;
			if (error instanceof CanceledError) {
				return;
			}
			const reason = reasonOf(error);
			const names = failures.get(reason) ?? [];
			names.push(`"${name}"`);
			failures.set(reason, names);
		},
		...(optimize && {
			async process(path, isNew) {
				cancellationToken?.check();
				await optimizeAsset(editor, path, { force: isNew, exportFolder, exportedAssets, pvrTexToolAbsolutePath, cancellationToken });
			},
		}),
	});
	for (const [reason, names] of failures) {
		editor.layout.console.error(`${listSome(names)} ${names.length > 1 ? "were" : "was"} not exported: ${reason}`);
	}
	if (pointers.length > 0) {
		editor.layout.console.warn(
			`The game lacks what is still in Git LFS: ${listSome(pointers.map((name) => `"${name}"`))}. Get it with "${lfsCommand}", and export again.`,
		);
	}
	if (optimize && isComplete && !mayBeUnread(paths.join(projectFolder, "assets"))) {
		await removeOrphanedAssets(exportFolder, [...copies, ...exportedAssets]);
	}
	if (JSON.stringify(cache) !== before) {
		await files.write(cachePath, JSON.stringify(cache, null, "\t"));
	}
	return isComplete;
}
