import { Observable, type PlainRecord } from "korvale";
import { getProjectAssetsRootUrl } from "./project-configuration.ts";
import { onWindowMessage, sendToMainProcess } from "./window-messages.ts";

/** Moved files and folders, as windows tell each other. */
export interface MovedAssets {
	projectFolder: string;
	/** The files and folders themselves, by absolute paths. */
	moves: { from: string; to: string }[];
	/** Old and new paths, relative to the project, of every file that is referred to by its own path. */
	named: [oldPath: string, newPath: string][];
}

/** Notified whichever window has moved them. */
export const onAssetsMovedObservable = new Observable<MovedAssets>();

/** This window rewrites a file of the project, because files that it refers to have moved. Null where it contains no JSON object. */
export interface RewrittenAsset {
	/** Absolute. */
	path: string;
	before: PlainRecord | null;
	after: PlainRecord | null;
}

export const onAssetRewrittenObservable = new Observable<RewrittenAsset>();

/** Tells all other windows that this one has changed a file or folder of the project (absolute path). `data` defaults to the path. */
export function broadcastAssetChange(kind: string, path: string, data: unknown = path): void {
	sendToMainProcess("main:asset-updated", kind, data, path);
}

/**
 * Hears what other windows have changed in this window's project. Changes in a copy of the project are ignored, though its assets
 * have the same ids. Returns a function to stop.
 */
export function onAssetChangedElsewhere(handler: (kind: string, data: unknown, path: string) => unknown): () => void {
	return onWindowMessage("asset-updated", (kind, data, path) => {
		const root = getProjectAssetsRootUrl();
		return root && `${path}/`.startsWith(root) ? handler(kind, data, path) : undefined;
	});
}
