import { application, files, paths } from "desktop-shell/page";
import { listNamingPatterns } from "../assets/index.ts";
import type { EditorWindow } from "../editor/editor-window.ts";
import { replacePathsInFiles } from "../tools/assets/files-replace.ts";
import type { MovedPath } from "../tools/assets/replace-paths.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { splitArrayIntoChunks } from "../tools/tools.ts";
import { rewriteAsOwn } from "./rewrite-as-own.ts";

// Where assets went that the user moved or renamed since the last save. Files of the project still name the old paths;
// loaders translate them until a save rewrites the files.

/** Old path in the project → the new one. */
export const assetsCache: Record<string, { newRelativePath: string }> = Object.create(null);

/** The project whose saved moves were read. Ten thousand textures must not ask for the file ten thousand times. */
let readFolder: string | null = null;

const cacheName = ".assets-cache.json";

/** Files that name assets, in these folders of the project. */
const folders = ["assets", "public/scene"];

const getProjectFolder = () => (projectConfiguration.path ? paths.dirname(projectConfiguration.path) : null);

/** Earlier moves that ended where one begins go on to the new place: whoever looks up the first name finds the last. */
export function recordAssetMoves(moves: ReadonlyMap<string, string>): void {
	const known = loadSavedAssetsCache();
	for (const [earlierPath, moved] of Object.entries(known)) {
		const newRelativePath = moves.get(moved.newRelativePath);
		if (newRelativePath !== undefined) {
			known[earlierPath] = { newRelativePath };
		}
	}
	for (const [oldPath, newRelativePath] of moves) {
		known[oldPath] = { newRelativePath };
	}
	for (const newPath of moves.values()) {
		// Back where it was: nothing has moved.
		delete known[newPath];
	}
}

/**
 * A move is recorded before it happens, so that no reference is lost in between. Those that an end of the application has
 * prevented are forgotten here: the asset still lies in its old place.
 */
export async function forgetInterruptedMoves(projectFolder: string): Promise<void> {
	const moves = Object.entries(loadSavedAssetsCache());
	const findThere = async (list: string[]) => {
		const answers = await Promise.all(list.map((path) => files.exists(paths.join(projectFolder, path))));
		return new Set(list.filter((_, index) => answers[index]));
	};
	const reached = await findThere([...new Set(moves.map(([, { newRelativePath }]) => newRelativePath))]);
	const lost = moves.filter(([, { newRelativePath }]) => !reached.has(newRelativePath));
	const staying = await findThere(lost.map(([oldPath]) => oldPath));
	for (const [oldPath, { newRelativePath }] of lost.filter(([oldPath]) => staying.has(oldPath))) {
		for (const [earlierPath, moved] of Object.entries(assetsCache)) {
			if (moved.newRelativePath === newRelativePath) {
				assetsCache[earlierPath] = { newRelativePath: oldPath };
			}
		}
		delete assetsCache[oldPath];
	}
	if (staying.size > 0) {
		await saveAssetsCache();
	}
}

/** The present path of an asset that a file names. */
export const getMovedPath = <T extends string | null | undefined>(path: T): T =>
	((path && loadSavedAssetsCache()[path]?.newRelativePath) ?? path) as T;

/** Holds the page while it reads: parsers can't wait. */
export function loadSavedAssetsCache(): typeof assetsCache {
	const folder = getProjectFolder();
	if (folder && Object.keys(assetsCache).length === 0 && readFolder !== folder) {
		readFolder = folder;
		try {
			const saved: typeof assetsCache = JSON.parse(files.readTextSync(paths.join(folder, "assets", cacheName)));
			for (const [oldPath, moved] of Object.entries(saved)) {
				if (typeof moved?.newRelativePath === "string") {
					assetsCache[oldPath] = { newRelativePath: moved.newRelativePath };
				}
			}
		} catch {
			// Nothing has moved, or nobody can tell any more.
		}
	}
	return assetsCache;
}

export async function saveAssetsCache(): Promise<void> {
	const folder = getProjectFolder();
	if (!folder) {
		return;
	}
	const path = paths.join(folder, "assets", cacheName);
	if (Object.keys(assetsCache).length > 0) {
		await files.write(path, JSON.stringify(assetsCache, null, "\t"));
	} else {
		await files.remove(path).catch(() => {}); // there was none
	}
}

/** Another project opens in this window: its files know nothing of these moves. The old project keeps them on the disk. */
export function forgetAssetsCache(): void {
	readFolder = null;
	for (const oldPath of Object.keys(assetsCache)) {
		delete assetsCache[oldPath];
	}
}

/** Lets the project's files name the new paths. Moves that a file could not follow stay for the next save. */
export async function applyAssetsCache(editor: EditorWindow): Promise<boolean> {
	const folder = getProjectFolder();
	if (!folder) {
		return true;
	}
	const moves = Object.entries(loadSavedAssetsCache());
	if (moves.length === 0) {
		return true;
	}
	let isComplete = true;
	for (const name of folders) {
		const failures = await rewriteAsOwn(editor, () => applyDirectoryAssetsCache(paths.join(folder, name), moves));
		for (const { path, message } of failures) {
			isComplete = false;
			editor.layout.console.error(`Failed to update the paths of moved assets in "${path}": ${message}`);
		}
	}
	// Another window may have moved more meanwhile.
	const known = loadSavedAssetsCache();
	for (const [oldPath, { newRelativePath }] of isComplete ? moves : []) {
		if (known[oldPath]?.newRelativePath === newRelativePath) {
			delete known[oldPath];
		}
	}
	await saveAssetsCache();
	return isComplete;
}

export async function applyDirectoryAssetsCache(folder: string, entries: MovedPath[]) {
	if (!(await files.exists(folder))) {
		return [];
	}
	const allFiles = await files.glob(listNamingPatterns(), { cwd: folder, absolute: true, nodir: true });
	const share = Math.max(1, Math.ceil(allFiles.length / Math.max(1, application.processors)));
	const replies = await Promise.all(
		splitArrayIntoChunks(allFiles, share).map((chunk) => replacePathsInFiles({ entries, allFiles: chunk })),
	);
	return replies.flat();
}
