/*
 * Loads an asset's files into a staging folder, prepares them there and moves them to the asset's
 * own folder as the last stage; until then an earlier import stays untouched. `downloadAndImport`
 * checks the choice, registers the import and waits for one of three turns, after which
 * `Import.run` asks for permission and works under a lock. `endImports` aborts whatever `running`
 * holds. After a crash, the lock's name tells `clearInterruptedImports` which staging folders are
 * still in use, and the rest are cleared.
 */
import { files, paths, system } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { createLimiter } from "../tools/limiter.ts";
import { reasonOf } from "../tools/reason.ts";
import { noteWriting } from "../tools/running-writes.ts";
import { RefusedError, runWebTask, WebThread } from "../tools/web/ask-web.ts";
import type { Staging } from "../tools/web/tasks.ts";
import { askMainProcess } from "../tools/window-messages.ts";
import { describeLoad } from "./amounts.ts";
import { isAssetId } from "./answers.ts";
import { getAssetDir, getRootFolder } from "./download-root.ts";
import { makeMaterial, nameMaterialFile } from "./make-material.ts";
import { replaceOtherSizes } from "./other-sizes.ts";
import { abortedMessage, type MarketplaceProvider } from "./provider.ts";
import type { MarketplaceAsset, MarketplaceDownloadFile } from "./records.ts";

export interface ImportChoice {
	/**
	 * A key of the asset's `downloadOptions`, such as "1K"; `type` is a key within that quality,
	 * such as "png".
	 */
	quality: string;
	type: string;
	/** Panoramas become environment maps. */
	asEnvironment?: boolean;
}

/**
 * Holds the imports of all providers, from the call until they settle. Those that still wait for a
 * turn are included, so `endImports` reaches them too.
 */
const running = new Map<AbortController, Promise<void>>();

/** More of them would only make each other slower. */
const turns = createLimiter(3);

/** Imports the selected files of an asset into the project: all of them, or none. `onBegin`: its turn has come. */
export function downloadAndImport(
	editor: EditorWindow,
	provider: MarketplaceProvider,
	asset: MarketplaceAsset,
	choice: ImportChoice,
	onBegin = () => {},
): Promise<void> {
	const { id } = asset;
	const controller = new AbortController();
	const run = async () => {
		const work = new Import(editor, provider, asset, choice, controller.signal);
		// Comes before the entry is set: a refused second call must not reach the `finally` below,
		// which would delete the entry of the first. An import that waits for its turn counts as
		// in progress as well.
		if (provider.downloads.has(id)) {
			throw new Error("Download already in progress for this asset.");
		}
		work.check();
		provider.downloads.set(id, controller);
		const takeTurn = () => {
			// An import that was aborted while it waited fails here, before its notice appears.
			controller.signal.throwIfAborted();
			onBegin();
			return work.run();
		};
		// The async wrapper turns a throw from `takeTurn` into a rejection, so the entry is
		// deleted in that case too.
		await turns(async () => takeTurn()).finally(() => provider.downloads.delete(id));
	};
	// The `finally` callback runs in a later microtask, even if `run` fails at once. The entry is
	// therefore set before it is deleted and can't be left behind.
	const result = run().finally(() => running.delete(controller));
	running.set(controller, result);
	return result;
}

/** Aborts all imports, before another project is opened. Resolves when they have stopped writing files. */
export async function endImports(): Promise<void> {
	for (const controller of running.keys()) {
		controller.abort(new Error(abortedMessage));
	}
	// The aborted imports reject, hence `allSettled`. Entries leave the map in later microtasks,
	// so the values read here still include every import aborted above.
	await Promise.allSettled(running.values());
}

class Import {
	private readonly _thread = new WebThread();
	private readonly _projectPath: string;
	/** All files are downloaded to a hidden folder beside the asset's own, on the same disk. */
	private readonly _folders: Staging;
	/**
	 * Holds just what will be moved. For the asset "chair" of "shop", the target is `shop/chair`,
	 * the staging folder `shop/.chair-<uuid>`, and this is `files` within it.
	 */
	private readonly _folder: string;
	/**
	 * Replaced as a whole when links are renewed, so its entries shouldn't be kept across a
	 * download.
	 */
	private _files: MarketplaceDownloadFile[];
	private _isRenewed = false;

	constructor(
		private readonly _editor: EditorWindow,
		private readonly _provider: MarketplaceProvider,
		private readonly _asset: MarketplaceAsset,
		private readonly _choice: ImportChoice,
		private readonly _signal: AbortSignal,
	) {
		this._projectPath = _editor.state.projectPath ?? "";
		const target = getAssetDir(_provider, _asset.id, this._projectPath);
		this._folders = { staging: paths.join(paths.dirname(target), nameStaging(_asset.id)), target };
		this._folder = paths.join(this._folders.staging, "files");
		this._files = this._listFiles(_asset);
	}

	private _listFiles(asset: MarketplaceAsset): MarketplaceDownloadFile[] {
		const { quality, type } = this._choice;
		return this._provider.getFilesToDownload(asset, quality, type).filter(({ url, path }) => url && path);
	}

	/** Fails before anything is written. */
	check(): void {
		const { name, id } = this._asset;
		if (!this._projectPath) {
			throw new Error("Cannot download assets: no project is currently open.");
		}
		if (this._files.length === 0) {
			throw new Error(`No downloadable files are available for '${name}' with ${this._choice.quality}/${this._choice.type}.`);
		}
		// The slash at the end matters: a sibling folder named `files-old` begins with the same
		// letters as `files`.
		const isInside = (path: string) => !paths.isAbsolute(path) && paths.join(this._folder, path).startsWith(`${this._folder}/`);
		const refused = isAssetId(id) ? this._files.find(({ path }) => !isInside(path))?.path : id;
		if (refused !== undefined) {
			throw new Error(`"${refused}" can't be the name of a file here.`);
		}
	}

	async run(): Promise<void> {
		const root = getRootFolder(this._projectPath);
		if (!(await askMainProcess("main:allow-downloads", root, true))) {
			throw new Error(`"${root}" lies outside the project, and you have not allowed downloads there.`);
		}
		// The name contains a random id, so imports never wait for each other here. The lock marks
		// the staging folder as in use for `clearInterruptedImports`.
		await navigator.locks.request(lockOf(this._folders.staging), async () => {
			try {
				await this._build();
			} finally {
				await this._close();
			}
		});
	}

	private async _build(): Promise<void> {
		await this._loadImage();
		await this._loadFiles();
		await this._unpack();
		if (this._choice.asEnvironment) {
			this._tell({ progress: 100, extraStatus: "Converting to Environment..." });
			await this._convertPanoramas();
		} else {
			await this._makeMaterial();
		}
		// The last look at the signal. Converting gets no signal, and errors of the material are
		// swallowed, so an abort during either takes effect here. Once the move has begun, it is
		// carried through.
		this._signal.throwIfAborted();
		await this._move();
	}

	private _tell(progress: Parameters<MarketplaceProvider["tellProgress"]>[1]): void {
		this._provider.tellProgress(this._asset.id, progress);
	}

	private _load({ url, md5, path }: MarketplaceDownloadFile, onLoaded?: (bytes: number) => void): Promise<number> {
		return this._thread.ask("download", { url, md5, path: paths.join(this._folder, path) }, { signal: this._signal, onLoaded });
	}

	/** The assets browser shows this image for the asset's folder. */
	private async _loadImage(): Promise<void> {
		const { name, thumbnailUrl = "" } = this._asset;
		const extension = /\.(png|jpg|jpeg)$/i.exec(thumbnailUrl)?.[0].toLowerCase();
		if (extension) {
			const path = `editor_preview${extension}`;
			await this._load({ url: thumbnailUrl, path }).catch(async (error) => {
				this._signal.throwIfAborted();
				await files.remove(paths.join(this._folder, path)).catch(() => {}); // a damaged one would replace that of an earlier import
				this._editor.layout.console.warn(`Failed to download thumbnail for ${name}: ${reasonOf(error)}`);
			});
		}
	}

	private async _loadFiles(): Promise<void> {
		const start = performance.now();
		const stated = this._files.reduce((sum, { size = 0 }) => sum + size, 0);
		// The bytes of the completed files. After a first file of 3 MB, 1 MB of the second is told
		// as 4 MB. An attempt that was refused adds nothing, since the sum grows by what a
		// successful download returns.
		let before = 0;
		const tell = (loaded: number) => this._tell(describeLoad(loaded, stated, (performance.now() - start) / 1000));
		tell(0);
		for (const { path } of [...this._files]) {
			before += await this._loadListed(path, (bytes) => tell(before + bytes));
			tell(before);
		}
	}

	private async _loadListed(path: string, onLoaded: (bytes: number) => void): Promise<number> {
		// Looks the file up at each call, so the second attempt uses the link that `_renewLinks`
		// has put into the list.
		const load = () => this._load(this._files.find((file) => file.path === path)!, onLoaded); // it comes from this list
		try {
			return await load().catch(async (error) => {
				await this._renewLinks(error);
				return load();
			});
		} catch (error) {
			// Throws the abort's own reason without a wrapper, because callers recognize a
			// cancelled import by comparing the message with `abortedMessage`. For other errors,
			// `cause` lets `describeFailure` find a missing connection inside.
			this._signal.throwIfAborted();
			throw new Error(`"${path}" can't be loaded: ${reasonOf(error)}`, { cause: error });
		}
	}

	/** Download links are short-lived: when the server refuses one, the service is asked for new ones, once. */
	private async _renewLinks(refusal: Error): Promise<void> {
		// Returning means "try again", throwing means "give up". The flag counts for the whole
		// import: if a second file is refused after a renewal, the import fails.
		if (!(refusal instanceof RefusedError) || this._isRenewed) {
			throw refusal;
		}
		this._isRenewed = true;
		const renewed = this._listFiles(await this._provider.getAssetDetails(this._asset.id));
		// Every path of the old list must be in the new one, as `_loadFiles` goes on with the old
		// paths and `_loadListed` expects to find them.
		if (this._files.some(({ path }) => !renewed.some((file) => file.path === path))) {
			throw refusal;
		}
		this._files = renewed;
	}

	private async _unpack(): Promise<void> {
		const archives = this._files.filter(({ extract }) => extract).map(({ path }) => paths.join(this._folder, path));
		if (archives.length > 0) {
			this._tell({ extraStatus: "Extracting Asset..." });
		}
		for (const archive of archives) {
			const count = await this._thread.ask("countEntries", archive);
			const line = await this._editor.layout.console.progress(`Extracting ${count} files from ${archive}`);
			try {
				await this._thread.ask("unpack", archive, { signal: this._signal });
				line.setState({ done: true, message: `Extracted ${count} files from ${archive}` });
			} catch (error) {
				line.setState({ error: true, message: `${archive} was not extracted` });
				// Unlike a failed material, a failed archive ends the import.
				throw error;
			}
		}
	}

	private async _convertPanoramas(): Promise<void> {
		for (const { path } of this._files.filter(({ path }) => /\.(hdr|exr)$/.test(path))) {
			const panorama = paths.join(this._folder, path);
			await this._thread.ask("convertPanorama", panorama);
			await files.remove(panorama);
		}
	}

	private async _makeMaterial(): Promise<void> {
		const root = `${paths.dirname(this._projectPath)}/`;
		const { target } = this._folders;
		try {
			const present = paths.join(target, nameMaterialFile(this._asset.name));
			// Read from the target, where an earlier import left it; `makeMaterial` carries its
			// settings over.
			const former = (await files.exists(present)) ? await files.readJson<PlainRecord>(present) : null;
			// Within the project the target is given relative to it: `/game/assets/shop/chair`
			// becomes `assets/shop/chair` for a project in `/game`. A target elsewhere stays
			// absolute.
			const folders = { folder: this._folder, target: target.startsWith(root) ? target.slice(root.length) : target, former };
			const names = [...(await files.listTree(this._folder)).keys()];
			const onBegin = () => this._tell({ extraStatus: "Converting to Material..." });
			await makeMaterial(this._asset, names, folders, this._thread, onBegin);
		} catch (error) {
			console.error("[Marketplace] Failed to auto-create material:", error);
			this._editor.layout.console.warn(
				`The files of ${this._asset.name} were imported, but no material could be created: ${reasonOf(error)}`,
			);
		}
	}

	/** Files of an earlier import move to the trash if their content differs. */
	private async _move(): Promise<void> {
		const done = noteWriting();
		try {
			const replaced = await this._thread.ask("prepareMove", this._folders);
			// Happens before the move, so if the trash refuses the files, the import fails with
			// nothing replaced.
			if (replaced.length > 0 && !system.trash(replaced)) {
				throw new Error("Files of an earlier import can't be moved to the trash, so they stay as they were.");
			}
			// Listed before the move, which takes the files out of this folder.
			const names = [...(await files.listTree(this._folder)).keys()];
			await this._thread.ask("move", this._folders);
			const project = paths.dirname(this._projectPath);
			if (paths.isInside(project, this._folders.target)) {
				const imported = names.map((name) => paths.relative(project, paths.join(this._folders.target, name)));
				// The new files are already in place, so a failure here gives a warning and
				// doesn't fail the import.
				await replaceOtherSizes(this._editor, project, imported).catch((error) => {
					this._editor.layout.console.warn(`What used ${this._asset.name} in another size may have lost it: ${reasonOf(error)}`);
				});
			}
		} finally {
			done();
		}
	}

	private async _close(): Promise<void> {
		// A failed removal is logged and not thrown, as it would hide the error that ended the
		// import. The thread ends last because it does the clearing.
		await this._thread.ask("clear", this._folders).catch((error) => {
			this._editor.layout.console.error(`"${this._folders.staging}" can't be removed: ${reasonOf(error)}`);
		});
		this._thread.end();
	}
}

// ── Cleaning up after a crash ──

const nameStaging = (assetId: string) => `.${assetId}-${crypto.randomUUID()}`;
/**
 * Must match what `nameStaging` makes. The id's fixed form at the end lets an asset id contain
 * hyphens itself: `.rock-wall-<uuid>` gives `rock-wall`.
 */
const stagingName = /^\.(.+)-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** The name of a lock that is held during an import. The browser releases it when the page ends. */
const lockOf = (staging: string) => `import ${staging}`;

async function findLeftovers(folder: string): Promise<Staging[]> {
	const entries = await files.list(folder).catch(() => []); // the folder may not exist yet
	return entries.flatMap(({ name, isFolder }) => {
		const [, assetId] = (isFolder && stagingName.exec(name)) || [];
		return assetId ? { staging: paths.join(folder, name), target: paths.join(folder, assetId) } : [];
	});
}

/** Removes the files of imports that ended with their page. */
export async function clearInterruptedImports(projectPath: string, providers: readonly MarketplaceProvider[]): Promise<void> {
	const root = getRootFolder(projectPath);
	const found = (await Promise.all(providers.map(({ id }) => findLeftovers(paths.join(root, id))))).flat();
	// Asks about the folder just once, and not at all when there is nothing to clear.
	if (found.length === 0 || !(await askMainProcess("main:allow-downloads", root, false))) {
		return;
	}
	for (const folders of found) {
		// With `ifAvailable`, the callback gets null instead of waiting when an import still holds
		// the lock, and its folder is left alone.
		await navigator.locks.request(lockOf(folders.staging), { ifAvailable: true }, (lock) => lock && runWebTask("clear", folders));
	}
}
