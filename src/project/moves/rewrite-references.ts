import { application, type FileInfo, files, paths } from "desktop-shell/page";
import { findPackage, isAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isStartingGame } from "../../tools/activity.ts";
import { withProjectLock } from "../../tools/project-lock.ts";
import { reasonOf } from "../../tools/reason.ts";
import { getExportFolder } from "../export/exported-scene.ts";
import { toState } from "../export/file-states.ts";
import { keepGames } from "../export/outdated-games.ts";
import { listFiles, listProjectFiles } from "../list-files.ts";
import { recoverInterruptedTransaction } from "../recover-transaction.ts";
import { withSceneLock } from "../scene-lock.ts";
import { findMovedPaths, forgetMoves, listRecordedMoves, withMovesLock } from "./asset-moves.ts";
import { followListedMoves } from "./follow-others.ts";
import { PathReplacers } from "./rewrite/path-replacers.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";
import type { RewriteReply } from "./rewrite/rewrite-files.ts";
import { type LastSearch, searchFiles } from "./search-files.ts";

// After assets were moved, references to them are updated in all files of the project, in the background. Until then, the list in
// asset-moves.ts translates old paths.

/** Only one run at a time, in all windows. */
const withLock = <T>(projectFolder: string, work: () => Promise<T>): Promise<T> => withProjectLock(projectFolder, "references", work);

/**
 * Returns whether all references were updated. `isAwaited`: the user waits for the result, so all processors are used. Otherwise the
 * start of a game goes first, because beside each other, both would take twice as long.
 */
export const rewriteReferences = (editor: EditorWindow, projectFolder: string, isAwaited = true): Promise<boolean> =>
	withLock(projectFolder, async () => {
		try {
			const moves = await findMovedPaths(projectFolder);
			return moves.length === 0 || (await new Rewriting(editor, projectFolder, moves, isAwaited).run());
		} catch (error) {
			editor.layout.console.error(`Failed to update the paths of moved assets: ${reasonOf(error)}`);
			return false;
		}
	});

/** In milliseconds. While the user renames one file after the other, no files are rewritten. */
const pause = 500;

/** Leaves the other processors to the user's work. */
const threadsInBackground = 2;

let coming: { timer: ReturnType<typeof setTimeout>; start(isAwaited: boolean): Promise<boolean> } | null = null;

/** Rewrites references shortly after the last of several moves. `waitForRewriting` starts it at once. */
export function rewriteSoon(editor: EditorWindow, projectFolder: string): void {
	clearTimeout(coming?.timer);
	const start = (isAwaited: boolean) => {
		clearTimeout(coming?.timer);
		coming = null;
		return rewriteReferences(editor, projectFolder, isAwaited);
	};
	const startInBackground = () => void (isStartingGame() ? rewriteSoon(editor, projectFolder) : start(false));
	coming = { timer: setTimeout(startInBackground, pause), start };
}

/** Call it before reading exported games: until they are rewritten, they contain the old paths of moved assets. */
export async function waitForRewriting(projectFolder: string): Promise<void> {
	do {
		await coming?.start(true);
		await withLock(projectFolder, async () => {});
	} while (coming); // a running one was put off
}

/** Updates all remaining references before a save, and then clears the list of moves. It is kept if a file can't be updated. */
export async function finishMoves(editor: EditorWindow, projectFolder: string): Promise<boolean> {
	const moves = await listRecordedMoves(projectFolder);
	if (moves.size === 0) {
		return true;
	}
	// Another application may have moved them. This window must know before the list is cleared.
	await followListedMoves(editor.layout.preview.scene!, projectFolder); // it is about to be saved
	const isComplete = await rewriteReferences(editor, projectFolder);
	if (isComplete) {
		await forgetMoves(projectFolder, moves);
	}
	return isComplete;
}

/** Shared by all runs. */
const lastSearch: LastSearch = {};

class Rewriting {
	private readonly _replacers: PathReplacers;
	/** By file or scene folder. */
	private readonly _failures = new Map<string, string>();
	private _games: Awaited<ReturnType<typeof keepGames>> | null = null;

	constructor(
		private readonly _editor: EditorWindow,
		private readonly _projectFolder: string,
		private readonly _moves: MovedPath[],
		private readonly _isAwaited: boolean,
	) {
		this._replacers = new PathReplacers(_isAwaited ? application.processors : threadsInBackground);
	}

	async run(): Promise<boolean> {
		try {
			await this._rewriteAll(() => listProjectFiles(this._projectFolder));
			await this._rewriteAll(async () => {
				const folder = getExportFolder(this._projectFolder);
				const games = await listFiles(folder);
				return new Map([...games].map(([name, info]) => [paths.relative(this._projectFolder, paths.join(folder, name)), info]));
			});
			for (const [path, message] of this._failures) {
				// If the file was moved meanwhile, the next run updates it.
				if (await files.exists(path)) {
					this._editor.layout.console.error(`Failed to update the paths of moved assets in "${path}": ${message}`);
				}
			}
			return this._failures.size === 0;
		} finally {
			this._replacers.end();
			await this._games?.end();
		}
	}

	/** When a game starts, the next run does the rest. */
	private _isPutOff(): boolean {
		const isPutOff = !this._isAwaited && isStartingGame();
		if (isPutOff) {
			rewriteSoon(this._editor, this._projectFolder);
		}
		return isPutOff;
	}

	private async _rewriteAll(list: () => Promise<Map<string, FileInfo>>): Promise<void> {
		if (this._isPutOff()) {
			return;
		}
		const request = { projectFolder: this._projectFolder, moves: this._moves };
		const { rewritten: found, failures } = await searchFiles(lastSearch, await list(), request, (trial) => this._replacers.run(trial));
		this._noteFailures(failures);
		if (found.length === 0) {
			return;
		}
		this._games ??= await keepGames(this._projectFolder);
		const models: string[] = [];
		const others: string[] = [];
		const scenes = new Map<string, string[]>();
		for (const { path } of found) {
			const name = findPackage(paths.relative(this._projectFolder, path));
			if (name && isAsset(name, "scene")) {
				const scenePath = paths.join(this._projectFolder, name);
				const members = scenes.get(scenePath) ?? [];
				scenes.set(scenePath, members);
				members.push(path);
			} else {
				(isAsset(path, "gltf") ? models : others).push(path);
			}
		}
		await this._rewrite(others);
		if (models.length > 0) {
			await this._rewriteModels(models);
		}
		for (const [scenePath, names] of scenes) {
			if (this._isPutOff()) {
				return;
			}
			// Loads and saves wait for one scene at most.
			await withSceneLock(scenePath, () => this._rewriteScene(scenePath, names)).catch((error) =>
				this._noteFailures([{ path: scenePath, message: reasonOf(error) }]),
			);
		}
	}

	/** What they name depends on the folder in which they are, so none may move meanwhile. */
	private async _rewriteModels(names: string[]): Promise<void> {
		await withMovesLock(this._projectFolder, () => this._rewrite(names)).catch((error) =>
			this._noteFailures(names.map((path) => ({ path, message: reasonOf(error) }))),
		);
	}

	private async _rewriteScene(scenePath: string, names: string[]): Promise<void> {
		// Finish an interrupted save first: it can't be finished any more once files have changed.
		const news = await recoverInterruptedTransaction(scenePath, () => {});
		if (news) {
			this._editor.layout.console.warn(news);
		}
		await this._rewrite(names);
	}

	private async _rewrite(names: string[]): Promise<void> {
		const { rewritten, failures } = await this._replacers.run({ projectFolder: this._projectFolder, moves: this._moves, paths: names });
		this._noteFailures(failures);
		for (const { path, info } of rewritten) {
			lastSearch.files![path] = toState(info!); // only trials have none
			this._games?.note(paths.relative(this._projectFolder, path), info!);
		}
	}

	private _noteFailures(failures: RewriteReply["failures"]): void {
		for (const { path, message } of failures) {
			this._failures.set(path, message);
		}
	}
}
