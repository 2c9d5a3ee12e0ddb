import { files, paths } from "desktop-shell/page";
import { findPackage, isAsset, isPackage } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { broadcastAssetChange, type MovedAssets } from "../../tools/asset-broadcasts.ts";
import { projectConfiguration } from "../../tools/project-root.ts";
import { reasonOf } from "../../tools/reason.ts";
import { noteWriting } from "../../tools/running-writes.ts";
import { getExportedName, removeExportedScene } from "../export/exported-scene.ts";
import { listSceneFolders } from "../find-scenes.ts";
import { saveProjectConfiguration } from "../save/project-file.ts";
import { holdSaves } from "../save/save.ts";
import { whileUnused } from "../scene-lock.ts";
import { moveSceneView } from "../scene-view.ts";
import { findReturning, forgetOldPaths, hasRecorded, recordMoves } from "./asset-moves.ts";
import { followInProjectFile } from "./follow-in-project-file.ts";
import { followInWindow } from "./follow-in-window.ts";
import { readMovedModels } from "./moved-models.ts";
import { tellGitCapitals } from "./moves-in-git.ts";
import { noteOwnMoves } from "./moves-outside.ts";
import { rewriteReferences, rewriteSoon } from "./rewrite-references.ts";
import { followInScripts } from "./script-imports.ts";

/** A file or folder, by absolute paths. */
export interface AssetMove {
	from: string;
	to: string;
}

export interface FailedMove extends AssetMove {
	error: Error;
}

/** `named` contains every file and package that is moved: old path in the project → new path. */
interface PlannedMove extends AssetMove {
	named: Map<string, string>;
}

/**
 * Moves or renames files and folders of the project, none of which may contain another. References in the open scene are updated
 * at once, those in the project's files shortly after. Returns the moves that have failed.
 */
export const moveAssets = (editor: EditorWindow, moves: readonly AssetMove[]): Promise<FailedMove[]> =>
	holdSaves(() => moveAssetsNow(editor, moves));

/** The same, even while a save is running. */
export async function moveAssetsNow(editor: EditorWindow, moves: readonly AssetMove[]): Promise<FailedMove[]> {
	const failed: FailedMove[] = [];
	/** Returns the results without those of failed moves. */
	const forEach = async <T extends AssetMove, R>(moves: readonly T[], work: (move: T) => Promise<R>): Promise<R[]> => {
		const results: R[] = [];
		for (const move of moves) {
			try {
				results.push(await work(move));
			} catch (error) {
				failed.push({ from: move.from, to: move.to, error: error instanceof Error ? error : new Error(String(error)) });
			}
		}
		return results;
	};
	const planned = await forEach(moves, (move) => planMove(editor, move));
	if (planned.length === 0) {
		return failed;
	}
	const projectFolder = paths.dirname(editor.state.projectPath!); // a move was planned in it
	const done: PlannedMove[] = [];
	const moveFiles = async () => {
		const followInModels = await readMovedModels(projectFolder, named);
		const moved = await forEach(planned, async (move) => {
			await files.move(move.from, move.to);
			return move;
		});
		done.push(...moved);
		await followInModels(joinNamed(moved)).catch((error) =>
			editor.layout.console.error(`A moved model can't be told where its textures are now: ${reasonOf(error)}`),
		);
		return joinNamed(planned.filter((move) => !moved.includes(move))).keys();
	};
	// The window can't be closed until the files are moved. Updating references may be interrupted.
	const endWriting = noteWriting();
	const named = joinNamed(planned);
	const scenePaths = [...named.keys()].filter((path) => isAsset(path, "scene")).map((path) => paths.join(projectFolder, path));
	try {
		await whileUnused(scenePaths, () => recordMoves(projectFolder, named, moveFiles)).catch((error) =>
			forEach(planned, () => Promise.reject(error)),
		);
		if (done.length > 0) {
			await followEverywhere(editor, done);
		}
	} finally {
		endWriting();
	}
	return failed;
}

const joinNamed = (moves: readonly PlannedMove[]) => new Map(moves.flatMap(({ named }) => [...named]));

async function planMove(editor: EditorWindow, { from, to }: AssetMove): Promise<PlannedMove> {
	const { projectPath } = editor.state;
	const projectFolder = paths.dirname(projectPath!); // the browser is empty without a project
	if (paths.isInside(from, to)) {
		throw new Error("a folder can't be moved into itself");
	}
	if ([projectPath, ...["assets", "src"].map((name) => paths.join(projectFolder, name))].includes(from)) {
		throw new Error("the open project needs it where it is");
	}
	const isOnlyCase = from.toLowerCase() === to.toLowerCase(); // then the disk decides
	if (!isOnlyCase && (await files.exists(to))) {
		throw new Error(`there is a "${paths.basename(to)}" already`);
	}
	const named = await listNamed(projectFolder, { from, to });
	// If an asset returns to an earlier path, references to that path are correct again.
	const returning = await findReturning(projectFolder, named);
	await freeNames(
		editor,
		[...named.values()].filter((newPath) => !returning.has(newPath)),
	);
	return { from, to, named };
}

/** Every file and package in a moved folder, with its new path. Files inside packages aren't listed. */
async function listNamed(projectFolder: string, { from, to }: AssetMove): Promise<Map<string, string>> {
	const [oldPath, newPath] = [paths.relative(projectFolder, from), paths.relative(projectFolder, to)];
	const status = await files.stat(from);
	if (!status) {
		throw new Error("it is not there any more");
	}
	if (!status.isFolder || isPackage(from)) {
		return new Map([[oldPath, newPath]]);
	}
	const moves = new Map<string, string>();
	if (oldPath.startsWith("node_modules")) {
		// No scene refers to any of these, and there may be a hundred thousand.
		return moves;
	}
	for (const name of (await files.listTree(from)).keys()) {
		const named = findPackage(name) ?? name;
		moves.set(`${oldPath}/${named}`, `${newPath}/${named}`);
	}
	return moves;
}

/**
 * To be called before assets are created at these paths. Files may still refer to moved assets by these paths, and would then
 * refer to the wrong asset, so these references are updated first.
 */
export async function freeNames(editor: EditorWindow, newPaths: readonly string[]): Promise<void> {
	const taken = new Set(newPaths);
	const isTaken = (path: string): boolean => taken.has(path) || (path.includes("/") && isTaken(path.slice(0, path.lastIndexOf("/"))));
	const projectFolder = projectConfiguration.path && paths.dirname(projectConfiguration.path);
	if (!projectFolder || !(await hasRecorded(projectFolder, isTaken))) {
		return;
	}
	if (!(await rewriteReferences(editor, projectFolder))) {
		throw new Error("another asset had this name before, and files that name it can't be updated; see the console");
	}
	await forgetOldPaths(projectFolder, isTaken);
}

async function followEverywhere(editor: EditorWindow, moves: readonly PlannedMove[]): Promise<void> {
	const { lastOpenedScenePath, projectPath } = editor.state;
	const projectFolder = paths.dirname(projectPath!);
	const named = [...joinNamed(moves)];
	const news: MovedAssets = { projectFolder, moves: moves.map(({ from, to }) => ({ from, to })), named };
	await noteOwnMoves(projectFolder, new Map(named)).catch((error) =>
		console.warn(`These moves will be found once more: ${reasonOf(error)}`),
	);
	await tellGitCapitals(projectFolder, new Map(named)).catch((error) =>
		editor.layout.console.warn(`Git keeps the old capitals of what was renamed: ${reasonOf(error)}`),
	);
	await followInWindow(editor, news);
	await followInScripts(projectFolder, new Map(named)).catch((error) =>
		editor.layout.console.error(`Not all scripts can be told where moved files are now: ${reasonOf(error)}`),
	);
	broadcastAssetChange("moved", projectFolder, news);
	rewriteSoon(editor, projectFolder);
	const movedScenes = named.filter(([path]) => isAsset(path, "scene"));
	if (movedScenes.length > 0) {
		try {
			if (lastOpenedScenePath !== editor.state.lastOpenedScenePath) {
				await saveProjectConfiguration(editor);
			}
			await followInProjectFile(projectPath!, news);
		} catch (error) {
			console.warn(`The project file still names a scene where it was before: ${reasonOf(error)}`);
		}
	}
	for (const [oldPath, newPath] of movedScenes) {
		try {
			await moveSceneView(projectFolder, paths.join(projectFolder, oldPath), paths.join(projectFolder, newPath));
			const scenes = await listSceneFolders(projectFolder);
			// With other capitals, it needs another file.
			const isOther = (scene: string) =>
				getExportedName(newPath) === getExportedName(oldPath) || scene !== paths.join(projectFolder, newPath);
			await removeExportedScene(projectFolder, oldPath, scenes.filter(isOther));
		} catch (error) {
			// Loads use the list of moves until the next save tries again.
			console.warn(`"${newPath}" was moved, but not all of its files know yet: ${reasonOf(error)}`);
		}
	}
}
