import { files, paths, system } from "desktop-shell/page";
import type { DragEvent } from "react";
import { assetsAllSupportedExtensions } from "../../../../assets/extensions.ts";
import { findPackage, getExtension, isPackage } from "../../../../assets/index.ts";
import { getReloadableAssetType, reloadAsset } from "../../../../assets/reload.ts";
import { AssetCopier, type Copy } from "../../../../project/asset-copier.ts";
import { freeNames } from "../../../../project/moves/move-assets.ts";
import { openMultipleFilesDialog } from "../../../../tools/dialog.ts";
import { showAlert } from "../../../../ui/dialog.tsx";
import { toast } from "../../../../ui/toaster.tsx";
import { assetsDragType, readDragged, tellToSaveFirst } from "../../../dragged.ts";
import type { EditorAssetsBrowser } from "../assets-browser.tsx";
import { noteFileWork } from "./file-work.ts";
import { moveInto } from "./move.ts";

/** Brings files into the browsed folder and selects them there, unless the user has gone on meanwhile. */
export async function showWhatComes(browser: EditorAssetsBrowser, bring: (folder: string) => Promise<string[]>): Promise<void> {
	const { browsedPath, selectedKeys } = browser.state;
	if (!browsedPath) {
		return;
	}
	const arrived = await bring(browsedPath);
	if (arrived.length > 0) {
		const title = arrived.length === 1 ? `"${paths.basename(arrived[0]!)}" was added` : `${arrived.length} files were added`;
		noteFileWork(browser, title, "Undo doesn't remove files. Remove them here.");
	}
	await (arrived.length > 0 ? browser.refreshAll() : browser.refresh());
	const { state } = browser;
	if (state.browsedPath === browsedPath && state.selectedKeys.every((path) => selectedKeys.includes(path))) {
		browser.setSelectedFiles(arrived);
	}
}

/** Asks for files of the system and copies them into the browsed folder. */
export const importFiles = (browser: EditorAssetsBrowser): Promise<void> =>
	showWhatComes(browser, (folder) => takeFiles(browser, folder, openMultipleFilesDialog({ title: "Import Files & Folders" })));

/** `target`: a folder on which they fell, in place of the browsed one. */
export async function dropSystemFiles(browser: EditorAssetsBrowser, dropped: FileList, target?: string): Promise<void> {
	const take = async (folder: string) => {
		const sources = (await system.droppedPaths(dropped)).filter(Boolean);
		if (sources.length === 0) {
			tellToSaveFirst();
		}
		return takeFiles(browser, folder, sources);
	};
	if (target) {
		await take(target);
		await browser.refreshAll();
	} else {
		await showWhatComes(browser, take);
	}
}

/** Files of the project move into the folder, and others are copied there. */
export function dropOnFolder(browser: EditorAssetsBrowser, event: DragEvent, folder: string): void {
	const { types, files } = event.dataTransfer;
	if (!types.includes(assetsDragType)) {
		void dropSystemFiles(browser, files, folder);
	} else if (readDragged(event, assetsDragType).length > 0) {
		void moveDropped(browser, folder);
	}
}

/** The whole selection is moved, whatever its kinds. */
async function moveDropped(browser: EditorAssetsBrowser, folder: string): Promise<void> {
	const { selectedKeys } = browser.state; // the user may select others meanwhile
	const leaving = browser.isAssetsFolder(folder) ? [] : selectedKeys.filter((path) => browser.isAssetsFolder(path));
	if ((await Promise.all(leaving.map(listAssets))).flat().some(belongsInAssets)) {
		toast.warning('Nothing was moved: games only find images, sounds, videos and models in "assets".');
	} else {
		await moveInto(browser, folder, selectedKeys);
	}
}

/** Images, sounds, videos and models: games only find them below "assets". */
const belongsInAssets = (path: string) => assetsAllSupportedExtensions.includes(getExtension(path));

async function takeFiles(browser: EditorAssetsBrowser, folder: string, sources: string[]): Promise<string[]> {
	const statuses = await Promise.all(sources.map((path) => files.stat(path)));
	const isRefused = (path: string, index: number) => !browser.isAssetsFolder(folder) && !statuses[index]?.isFolder && belongsInAssets(path);
	const taken = sources.filter((path, index) => !isRefused(path, index));
	if (taken.length < sources.length) {
		const alert = showAlert(
			"Warning",
			<div>
				<p>You tried to import assets in a directory not located at least in the root "assets" folder.</p>
				<p>To prevent broken references, these files were not copied. Please drag'n'drop them at least in the /assets folder.</p>
			</div>,
			true,
		);
		if (taken.length === 0) {
			void alert.wait().then(() => showAssetsFolder(browser));
		}
	}
	return bringIn(
		browser,
		taken.map((from) => ({ from, to: paths.join(folder, paths.basename(from)) })),
	);
}

/** From the project's top folder, where a new window begins. */
function showAssetsFolder(browser: EditorAssetsBrowser) {
	const { browsedPath, files } = browser.state;
	if (browsedPath === browser.projectFolder && files.some(({ name }) => name === "assets")) {
		void browser.setBrowsePath(paths.join(browsedPath!, "assets")); // a folder is browsed, or nothing could be brought in
	}
}

/** A file or package alone, or all of them below a folder. */
async function listAssets(path: string): Promise<string[]> {
	if (isPackage(path) || !(await files.stat(path))?.isFolder) {
		return [path];
	}
	const names = [...(await files.listTree(path)).keys()].map((name) => findPackage(name) ?? name);
	return [...new Set(names)].map((name) => paths.join(path, name));
}

/** Updates the scene after files were replaced, or after missing textures have appeared. */
async function showArrived(browser: EditorAssetsBrowser, arrived: ReadonlyMap<string, boolean>): Promise<void> {
	const list = async ([path, isReplacing]: [string, boolean]) => (await listAssets(path)).map((path) => ({ path, isReplacing }));
	const unseen: string[] = [];
	for (const { path, isReplacing } of (await Promise.all([...arrived].map(list))).flat()) {
		if (isReplacing || getReloadableAssetType(path) === "texture") {
			const outcome = await reloadAsset(browser.props.editor, path).catch(
				(error) => void (isReplacing && browser.report("The scene shows the previous version", error)),
			);
			if (isReplacing && outcome?.type === "mesh" && outcome.reloaded === 0) {
				unseen.push(paths.basename(path));
			}
		}
	}
	if (unseen.length > 0) {
		toast.info(`Scenes keep the former version of ${unseen.length === 1 ? unseen[0] : `${unseen.length} models`} until it is placed anew.`);
	}
}

/** In milliseconds. Most copies are done by then. */
const noticeDelay = 1000;

/** Tells what is being copied if that takes a while. */
async function copyWithNotice(newcomers: AssetCopier, copies: readonly Copy[]): Promise<PromiseSettledResult<void>[]> {
	const notice = crypto.randomUUID();
	const text = `Copying ${copies.length === 1 ? `"${paths.basename(copies[0]!.from)}"` : `${copies.length} items`}...`;
	const timer = setTimeout(() => toast.loading(text, { id: notice }), noticeDelay);
	try {
		return await newcomers.copyAll(copies);
	} finally {
		clearTimeout(timer);
		toast.dismiss(notice);
	}
}

const running = new Map<string, Promise<PromiseSettledResult<void>[]>>();

/** Who sees nothing happen imports the same again, and joins the running copy. */
function copyOnce(newcomers: AssetCopier, copies: readonly Copy[]): Promise<PromiseSettledResult<void>[]> {
	const key = JSON.stringify(copies);
	const copy = running.get(key) ?? copyWithNotice(newcomers, copies).finally(() => running.delete(key));
	running.set(key, copy);
	return copy;
}

/**
 * Copies files and folders. Existing ones with the same names go to the trash. One failure doesn't stop the others. Returns what has
 * arrived.
 */
export async function bringIn(browser: EditorAssetsBrowser, copies: readonly Copy[]): Promise<string[]> {
	const projectFolder = browser.projectFolder!;
	await freeNames(
		browser.props.editor,
		copies.map(({ to }) => paths.relative(projectFolder, to)),
	);
	const newcomers = new AssetCopier(projectFolder);
	const results = await copyOnce(newcomers, copies);
	await showArrived(browser, newcomers.arrived);
	const failures = results.flatMap((result, index) =>
		result.status === "rejected" ? [[copies[index]!.from, result.reason] as const] : [],
	);
	for (const [source, error] of failures) {
		browser.report(`Copying "${source}" failed`, error);
	}
	if (failures.length > 0) {
		toast.error(`Copying ${failures.length === 1 ? "one item" : `${failures.length} items`} failed. See the console.`);
	}
	return copies.filter((_, index) => results[index]!.status === "fulfilled").map(({ to }) => to);
}
