import { digests, files, paths, system } from "desktop-shell/page";
import type { Scene } from "korvale";
import { encodeEnvironment } from "../assets/encode-environment.ts";
import { isAssetId } from "./answers.ts";
import { makeMaterial } from "./make-material.ts";
import type { MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset, MarketplaceDownloadFile } from "./records.ts";
import { askWeb } from "./web-thread.ts";

export const abortedMessage = "Download aborted by user.";

export const rootKey = (projectPath: string) => (projectPath ? `marketplace-download-${projectPath}` : "marketplace-download-path");
export const getDownloadRoot = (projectPath: string): string => localStorage.getItem(rootKey(projectPath)) || "assets";

/** Where the files of an asset lie. */
export function getAssetDir({ id }: MarketplaceProvider, assetId: string, projectPath: string): string {
	const root = getDownloadRoot(projectPath);
	const folder = paths.isAbsolute(root) ? root : paths.join(paths.dirname(projectPath), root);
	return paths.normalize(paths.join(folder, id, assetId));
}

export interface ImportChoice {
	quality: string;
	type: string;
	/** Panoramas become surroundings. */
	asEnvironment?: boolean;
}

export interface ImportPlace {
	projectPath: string;
	/** Its engine converts panoramas. */
	scene: Scene;
	warn(text: string): void;
}

/**
 * Brings the chosen files of an asset into the project. Until all of it is there, everything lies in a folder beside: a failure
 * takes nothing of an earlier import along.
 */
export async function downloadAndImport(
	provider: MarketplaceProvider,
	asset: MarketplaceAsset,
	{ quality, type, asEnvironment = false }: ImportChoice,
	place: ImportPlace,
): Promise<void> {
	const { projectPath } = place;
	if (!projectPath) {
		throw new Error("Cannot download assets: no project is currently open.");
	}
	if (provider.downloads.has(asset.id)) {
		throw new Error("Download already in progress for this asset.");
	}
	const list = provider.getFilesToDownload(asset, quality, type).filter(({ url, path }) => url && path);
	if (list.length === 0) {
		throw new Error(`No downloadable files are available for '${asset.name}' with ${quality}/${type}.`);
	}
	const folder = getAssetDir(provider, asset.id, projectPath);
	const escaping = list.find(({ path }) => paths.isAbsolute(path) || !paths.join(folder, path).startsWith(`${folder}/`));
	if (!isAssetId(asset.id) || escaping) {
		throw new Error(`"${escaping?.path ?? asset.id}" can't be the name of a file here.`);
	}
	const controller = new AbortController();
	provider.downloads.set(asset.id, controller);
	const work = new Import(
		provider,
		asset,
		list,
		controller.signal,
		paths.join(paths.dirname(folder), `.${asset.id}-${crypto.randomUUID()}`),
	);
	try {
		await work.run(folder, asEnvironment, place);
	} finally {
		provider.downloads.delete(asset.id);
		await work.close();
	}
}

class Import {
	constructor(
		private readonly _provider: MarketplaceProvider,
		private readonly _asset: MarketplaceAsset,
		private readonly _files: readonly MarketplaceDownloadFile[],
		private readonly _signal: AbortSignal,
		/** Beside the asset's own folder, on the same disk. */
		private readonly _folder: string,
	) {}

	async run(target: string, asEnvironment: boolean, { scene, projectPath, warn }: ImportPlace): Promise<void> {
		await files.createFolder(this._folder);
		await this._loadPicture(warn);
		await this._loadFiles();
		await this._unpack();
		if (asEnvironment) {
			this._tell({ progress: 100, extraStatus: "Converting to Environment..." });
			await this._convertPanoramas(scene);
		} else {
			this._tell({ extraStatus: "Converting to Material..." });
			const root = `${paths.dirname(projectPath)}/`;
			const place = { folder: this._folder, target: target.startsWith(root) ? target.slice(root.length) : target };
			await makeMaterial(this._asset.name, [...(await files.listTree(this._folder)).keys()], place).catch((error) =>
				console.error("[Marketplace] Failed to auto-create material", error),
			);
		}
		this._signal.throwIfAborted();
		await this._moveTo(target);
	}

	private _tell(progress: Parameters<MarketplaceProvider["tellProgress"]>[1]): void {
		this._provider.tellProgress(this._asset.id, progress);
	}

	private _load(file: MarketplaceDownloadFile, onLoaded?: (bytes: number) => void): Promise<void> {
		const { url, md5, path } = file;
		return askWeb({ kind: "download", url, md5, path: paths.join(this._folder, path) }, { signal: this._signal, onLoaded });
	}

	/** The folder wears it. */
	private async _loadPicture(warn: (text: string) => void): Promise<void> {
		const { name, thumbnailUrl } = this._asset;
		const extension = /\.(png|jpg|jpeg)$/i.exec(thumbnailUrl ?? "")?.[0].toLowerCase();
		if (thumbnailUrl && extension) {
			await this._load({ url: thumbnailUrl, path: `editor_preview${extension}` }).catch((error) => {
				if (this._signal.aborted) {
					throw error;
				}
				warn(`Failed to download thumbnail for ${name}: ${error.message}`);
			});
		}
	}

	private async _loadFiles(): Promise<void> {
		const start = performance.now();
		const stated = this._files.reduce((sum, { size = 0 }) => sum + size, 0);
		let before = 0;
		for (const file of this._files) {
			let own = 0;
			await this._load(file, (bytes) => {
				own = bytes;
				const loaded = before + bytes;
				const seconds = (performance.now() - start) / 1000;
				// Services don't always know how large their files are.
				const total = Math.max(stated, loaded);
				const progress = stated > 0 ? Math.min(100, Math.round((loaded / total) * 100)) : 0;
				this._tell({ progress, loaded, total, speed: seconds > 0 ? loaded / seconds : 0 });
			});
			before += own;
		}
	}

	private async _unpack(): Promise<void> {
		const archives = this._files.filter(({ extract }) => extract);
		if (archives.length > 0) {
			this._tell({ extraStatus: "Extracting Asset..." });
		}
		for (const { path } of archives) {
			const archive = paths.join(this._folder, path);
			await askWeb({ kind: "unzip", archive, folder: paths.dirname(archive) });
			await files.remove(archive);
		}
	}

	private async _convertPanoramas(scene: Scene): Promise<void> {
		for (const { path } of this._files.filter(({ path }) => /\.(hdr|exr)$/.test(path))) {
			const source = paths.join(this._folder, path);
			await files.write(`${source}.env`, new Uint8Array(await encodeEnvironment(scene, source)));
			await files.remove(source);
		}
	}

	/** Files of an earlier import that get other bytes go to the trash first. */
	private async _moveTo(target: string): Promise<void> {
		for (const name of (await files.listTree(this._folder)).keys()) {
			const [from, to] = [paths.join(this._folder, name), paths.join(target, name)];
			await files.createFolder(paths.dirname(to));
			if (await files.exists(to)) {
				if ((await digests.ofFile(from)) === (await digests.ofFile(to))) {
					continue;
				}
				if (!system.trash([to])) {
					throw new Error(`"${to}" is of an earlier import and can't be moved to the trash.`);
				}
			}
			await files.rename(from, to);
		}
	}

	async close(): Promise<void> {
		await files.removeTree(this._folder, paths.dirname(this._folder)).catch(() => {}); // it may never have been there
	}
}
