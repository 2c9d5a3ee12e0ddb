import type { ExportFiles } from "./host.ts";

/** When the copied files were changed last, by their paths in the project. */
export type ExportCache = Record<string, string>;

export interface AssetExport {
	projectFolder: string;
	files: ExportFiles;
	/** Whether games read a file, by its path below "assets". */
	isExported(name: string): boolean;
	/** Brought up to date with each copy that was made. */
	cache: ExportCache;
	/** Called with the share that is done, from 0 to 1. */
	onProgress?(done: number): void;
	/** What else a copy needs: `isNew` when it has changed. */
	process?(path: string, isNew: boolean): Promise<void>;
	onFailure(name: string, error: unknown): void;
}

/** Copied side by side. */
const batchSize = 5;

/** Copies the project's assets to where its game looks for them, those that have changed. Returns the paths of all copies. */
export async function exportAssets({
	projectFolder,
	files,
	isExported,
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

	const exportAsset = async (name: string, { size, modified }: { size: number; modified: number }) => {
		const key = `assets/${name}`;
		const path = `${target}/${name}`;
		const isNew = !Object.hasOwn(cache, key) || cache[key] !== String(modified);
		// A power cut leaves copies with nothing in them.
		const isThere = copies.has(name) && (copies.get(name)?.size !== 0 || size === 0);
		if (isNew || !isThere) {
			const folder = path.slice(0, path.lastIndexOf("/"));
			if (!folders.has(folder)) {
				await files.createFolder(folder);
				folders.add(folder);
			}
			await files.copy(`${projectFolder}/${key}`, path);
		}
		await process?.(path, isNew);
		// Only now: what has failed is repeated by the next export.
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
