import { files, paths } from "desktop-shell/page";
import { type PlainRecord, Tools } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { createLimiter } from "../../tools/limiter.ts";
import { ensureTemporaryDirectoryExists, temporaryDirectoryName } from "../../tools/project.ts";
import { getProjectAssetsRootUrl, projectConfiguration } from "../../tools/project-configuration.ts";
import { ignoreRefusal, reasonOf } from "../../tools/reason.ts";
import { Yielder } from "../../tools/yielder.ts";
import { findNamedFile, listFolder, listOnce } from "../named-files.ts";
import type { ThumbnailWorkerQuestion, ThumbnailWorkerRequest, ThumbnailWorkerResponse } from "./worker.ts";

export interface Thumbnail {
	/** A PNG as data URL. */
	thumbnail: string;
	/** Modification time of the file when the thumbnail was made, in milliseconds. */
	lastModified: string;
	/** The version of the look. Thumbnails with another version, or none, are drawn again. */
	stage?: string;
	/** What the model refers to and was missing then. Once one of these files is there, the thumbnail is drawn again. */
	missing?: string[];
	/** The pictures that it shows, by their paths in the project, with the tags that their files had. */
	pictures?: Record<string, string | null>;
}

/**
 * Change these when thumbnails look different. Older versions showed waves in black on the small sphere of materials, and stayed
 * white when the images of a model came after it.
 */
const cacheVersions = { material: "1 m", mesh: "with late textures" };

export interface ThumbnailOptions {
	type: "material" | "mesh";
	absolutePath: string;
	/** A material file that is used for the whole model. */
	overrideMaterialAbsolutePath?: string;
	/** When it aborts, other thumbnails go first. One that is already being drawn is finished and kept. */
	signal?: AbortSignal;
}

/** By the path in the project. */
export const thumbnailCache = new Map<string, Thumbnail>();

const limit = createLimiter(4);
/** Milliseconds without any progress. On a busy machine the first step alone takes ten seconds. */
const stallTimeout = 30_000;

let pending = 0;
/** Cells of the assets browser may be removed and added again while their thumbnail is being drawn: it is only drawn once. */
const beingDrawn = new Map<string, Promise<Drawn>>();
let loaded: { rootUrl: string; done: Promise<void> } | null = null;

const getCachePath = (rootUrl: string) => paths.join(rootUrl, temporaryDirectoryName, ".assets-thumbnail-cache.json");

/** Creates a new one each time. The caller ends it with `terminateWorker`. */
export function createOrGetThumbnailWorker(): Worker {
	return new Worker(new URL("./worker.ts", import.meta.url), { type: "module" });
}

export function terminateWorker(worker: Worker): void {
	worker.terminate();
}

type DrawingOptions = Omit<ThumbnailWorkerRequest, "absolutePath" | "id">;

/** Resolves with an empty string when the asset can't be drawn, or not in time. */
export const getAssetThumbnailBase64 = async (absolutePath: string, options: DrawingOptions): Promise<string> =>
	(await drawInWorker(absolutePath, options)).thumbnail;

type Drawn = Pick<Thumbnail, "thumbnail" | "missing" | "pictures">;

function drawInWorker(absolutePath: string, options: DrawingOptions): Promise<Drawn> {
	const worker = createOrGetThumbnailWorker();
	const id = Tools.RandomId();
	return new Promise<Drawn>((resolve) => {
		let timer: ReturnType<typeof setTimeout>;
		const finish = (thumbnail: string, missing: string[] = [], pictures: Thumbnail["pictures"] = {}) => {
			clearTimeout(timer);
			resolve({ thumbnail, ...(missing.length > 0 && { missing }), ...(Object.keys(pictures).length > 0 && { pictures }) });
		};
		const wait = () => {
			clearTimeout(timer);
			timer = setTimeout(() => finish(""), stallTimeout);
		};
		wait();
		worker.onmessage = async ({ data }: MessageEvent<ThumbnailWorkerResponse | ThumbnailWorkerQuestion>) => {
			if ("folder" in data) {
				data.port.postMessage(await files.list(data.folder).catch(() => []));
			} else if (data.id === id) {
				data.preview === null ? wait() : finish(data.preview, data.missing, data.pictures);
			}
		};
		worker.onerror = () => finish("");
		worker.postMessage({ ...options, absolutePath, id } satisfies ThumbnailWorkerRequest);
	}).finally(() => terminateWorker(worker));
}

/** Loads the thumbnails that earlier windows made of this project. */
export async function loadSavedThumbnailsCache(): Promise<void> {
	const rootUrl = getProjectAssetsRootUrl();
	const none: Record<string, Thumbnail> = {};
	const saved = rootUrl ? await files.readJson<typeof none>(getCachePath(rootUrl)).catch(() => none) : none;
	for (const [path, entry] of Object.entries(saved)) {
		thumbnailCache.set(path, entry);
	}
}

/** Removes thumbnails of deleted files. */
export async function saveAssetsThumbnailCache(): Promise<void> {
	const rootUrl = getProjectAssetsRootUrl();
	if (!rootUrl || !projectConfiguration.path) {
		return;
	}
	await Promise.all(
		[...thumbnailCache.keys()].map(async (path) => {
			if (!(await files.exists(paths.join(rootUrl, path)))) {
				thumbnailCache.delete(path);
			}
		}),
	);
	await ensureTemporaryDirectoryExists(projectConfiguration.path);
	// The thumbnails of a large project are a hundred megabytes.
	const yielder = new Yielder();
	const lines: string[] = [];
	for (const [path, entry] of thumbnailCache) {
		await yielder.yieldIfDue();
		lines.push(`${lines.length > 0 ? "," : ""}\n\t${JSON.stringify(path)}: ${JSON.stringify(entry)}`);
	}
	await files.write(getCachePath(rootUrl), new Blob(["{", ...lines, "\n}\n"])).catch(ignoreRefusal);
}

/** In milliseconds. */
const minPauseBetweenSaves = 30_000;
let lastSave = Number.NEGATIVE_INFINITY;
let isSaveDue = false;

/** Each save writes all thumbnails. What isn't saved when the window closes is drawn again. */
function saveSoon(editor: EditorWindow): void {
	if (isSaveDue) {
		return;
	}
	isSaveDue = true;
	const save = () => {
		isSaveDue = false;
		lastSave = performance.now();
		saveAssetsThumbnailCache().catch((error) => {
			editor.layout.console.error("Failed to save assets thumbnail cache");
			editor.layout.console.error(reasonOf(error));
		});
	};
	setTimeout(save, Math.max(0, lastSave + minPauseBetweenSaves - performance.now()));
}

async function draw(editor: EditorWindow, options: ThumbnailOptions, rootUrl: string): Promise<Drawn> {
	const materialPath = options.overrideMaterialAbsolutePath;
	return drawInWorker(options.absolutePath, {
		type: options.type,
		rootUrl,
		serializedOverrideMaterial: materialPath ? await files.readJson<PlainRecord>(materialPath).catch(() => null) : null,
		serializedEnvironmentTexture: editor.layout.preview.scene?.environmentTexture?.serialize() ?? null,
	});
}

function drawOnce(editor: EditorWindow, options: ThumbnailOptions, rootUrl: string, lastModified: string): Promise<Drawn> {
	const wanted = [options.absolutePath, lastModified, options.overrideMaterialAbsolutePath].join("\n");
	const image = beingDrawn.get(wanted) ?? draw(editor, options, rootUrl).finally(() => beingDrawn.delete(wanted));
	beingDrawn.set(wanted, image);
	return image;
}

async function isOneThere(modelPath: string, names: readonly string[] = []): Promise<boolean> {
	const list = listOnce(listFolder);
	const found = await Promise.all(names.map((name) => findNamedFile(modelPath, name, list)));
	return found.some((path) => path !== null);
}

async function arePicturesCurrent(rootUrl: string, pictures: Thumbnail["pictures"] = {}): Promise<boolean> {
	const names = Object.keys(pictures);
	const tags = names.length > 0 ? await files.getTags(names.map((name) => paths.join(rootUrl, name))) : [];
	return names.every((name, index) => pictures[name] === tags[index]);
}

/** A thumbnail of the asset, drawn again if its file or one of its pictures has changed. Null without a project, empty when it can't be drawn. */
export async function computeOrGetThumbnail(editor: EditorWindow, options: ThumbnailOptions): Promise<string | null> {
	const rootUrl = getProjectAssetsRootUrl();
	if (!rootUrl) {
		return null;
	}
	if (loaded?.rootUrl !== rootUrl) {
		loaded = { rootUrl, done: loadSavedThumbnailsCache() };
	}
	const [status] = await Promise.all([files.stat(options.absolutePath), loaded.done]);
	const key = options.absolutePath.replace(rootUrl, "");
	const lastModified = String(status?.modified);
	const stage = cacheVersions[options.type];
	const findKnown = async (): Promise<Drawn | null> => {
		const known = thumbnailCache.get(key);
		const isCurrent = known?.lastModified === lastModified && known.stage === stage;
		const isSame = isCurrent && (await arePicturesCurrent(rootUrl, known.pictures));
		return isSame && !(await isOneThere(options.absolutePath, known.missing)) ? known : null;
	};
	const known = await findKnown();
	if (known) {
		return known.thumbnail;
	}
	pending++;
	let isCounted = true;
	const leave = () => {
		pending -= isCounted ? 1 : 0;
		isCounted = false;
	};
	try {
		return await limit(async () => {
			const drawn = options.signal?.aborted ? null : ((await findKnown()) ?? (await drawOnce(editor, options, rootUrl, lastModified)));
			leave();
			if (drawn?.thumbnail) {
				thumbnailCache.set(key, { ...drawn, lastModified, stage });
			}
			if (pending === 0) {
				saveSoon(editor);
			}
			return drawn?.thumbnail ?? "";
		});
	} finally {
		leave();
	}
}
