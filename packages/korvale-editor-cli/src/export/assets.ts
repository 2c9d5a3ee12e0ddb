import type { ExportFiles } from "./host.ts";

/** Path in the project → when the copied file was last modified. */
export type ExportCache = Record<string, string>;

export interface AssetExport {
	projectFolder: string;
	files: ExportFiles;
	/** Whether games need a file, by its path below "assets". */
	isExported(name: string): boolean;
	/** Whether the copy of a file may have another content. */
	isRewritten(name: string): boolean;
	/** Updated with each copy. */
	cache: ExportCache;
	/** Called with the completed fraction, from 0 to 1. */
	onProgress?(done: number): void;
	/** Further steps for a copy. `isNew`: the file has changed. */
	process?(path: string, isNew: boolean): Promise<void>;
	onFailure(name: string, error: unknown): void;
}

/** Number of files that are copied at the same time. */
const batchSize = 5;

/**
 * Files that came together have the same date. One that is gone may have taken another's name since, so all of its date count as new,
 * once.
 */
function forgetDates(cache: ExportCache, assets: ReadonlyMap<string, unknown>): void {
	const isGone = (key: string) => !assets.has(key.slice("assets/".length));
	const dates = new Set(Object.keys(cache).flatMap((key) => (isGone(key) ? cache[key]! : [])));
	for (const key of Object.keys(cache).filter((key) => dates.has(cache[key]!))) {
		cache[key] = "";
	}
}

type Listing = ReadonlyMap<string, unknown>;

/**
 * Copies whose names differ from those of their assets only by capitals. Windows and macOS would go on using them, under the old names,
 * while web servers only know the new ones. If no asset is in such a folder any more, the folder stands for all that it holds.
 */
function findOldSpellings(wanted: readonly [name: string, info: unknown][], assets: Listing, copies: Listing): Set<string> {
	const names = new Map(wanted.map(([name]) => [name.toLowerCase(), name]));
	const folders = new Set([...assets.keys()].flatMap((name) => [...name.matchAll(/\//g)].map(({ index }) => name.slice(0, index))));
	const renamed = [...copies.keys()].filter((copy) => !assets.has(copy) && names.has(copy.toLowerCase()));
	return new Set(
		renamed.map((copy) => {
			const parts = copy.split("/");
			const parents = parts.map((_, index) => parts.slice(0, index + 1).join("/"));
			return parents.find((path) => !folders.has(path)) ?? copy;
		}),
	);
}

/** Copies changed assets of the project to the folder of the game. Returns the paths of all copies. */
export async function exportAssets({
	projectFolder,
	files,
	isExported,
	isRewritten,
	cache,
	onProgress,
	process,
	onFailure,
}: AssetExport): Promise<string[]> {
	const target = `${projectFolder}/public/scene/assets`;
	const [assets, copies] = await Promise.all([files.listTree(`${projectFolder}/assets`), files.listTree(target)]);
	const wanted = [...assets].filter(([name]) => isExported(name));
	const folders = new Set<string>();
	let done = 0;
	forgetDates(cache, assets);
	for (const old of findOldSpellings(wanted, assets, copies)) {
		await files.removeTree(`${target}/${old}`, target);
	}

	const exportAsset = async (name: string, { size, modified }: { size: number; modified: number }) => {
		const key = `assets/${name}`;
		const path = `${target}/${name}`;
		const copy = copies.get(name);
		// Files that came together have the same date. One of them may have taken another's name since.
		const isOther = copy !== undefined && copy.size !== size && !isRewritten(name);
		const isNew = !Object.hasOwn(cache, key) || cache[key] !== String(modified) || isOther;
		// After a power failure, copies may be empty.
		const isThere = copy !== undefined && (copy.size !== 0 || size === 0);
		if (isNew || !isThere) {
			const folder = path.slice(0, path.lastIndexOf("/"));
			if (!folders.has(folder)) {
				await files.createFolder(folder);
				folders.add(folder);
			}
			await files.copy(`${projectFolder}/${key}`, path);
		}
		await process?.(path, isNew);
		// At the end, so that failed copies are repeated by the next export.
		cache[key] = String(modified);
	};

	const next = wanted.values();
	const work = async () => {
		for (const [name, info] of next) {
			await exportAsset(name, info).catch((error) => onFailure(`assets/${name}`, error));
			onProgress?.(++done / wanted.length);
		}
	};
	await Promise.all(Array.from({ length: batchSize }, work));
	return wanted.map(([name]) => `${target}/${name}`);
}
