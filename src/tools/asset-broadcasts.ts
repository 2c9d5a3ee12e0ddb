import { Observable, type PlainRecord } from "korvale";
import { getProjectAssetsRootUrl } from "./project-configuration.ts";
import { onWindowMessage, sendToMainProcess } from "./window-messages.ts";

/** What has moved, as windows tell each other. */
export interface MovedAssets {
	projectFolder: string;
	/** The files and folders themselves, by absolute paths. */
	moves: { from: string; to: string }[];
	/** All that is named by its own path: old and new paths in the project. */
	named: [oldPath: string, newPath: string][];
}

/** Whichever window has moved them. */
export const onAssetsMovedObservable = new Observable<MovedAssets>();

/** This window writes a file of the project anew because of what it names. Null where no record can be read. */
export interface RewrittenAsset {
	/** Absolute. */
	path: string;
	before: PlainRecord | null;
	after: PlainRecord | null;
}

export const onAssetRewrittenObservable = new Observable<RewrittenAsset>();

/** This window has changed a file or folder of the project (absolute path). By default the message is the path itself. */
export function broadcastAssetChange(kind: string, path: string, data: unknown = path): void {
	sendToMainProcess("main:asset-updated", kind, data, path);
}

/**
 * What other windows have changed in the project of this one. A copy of the project holds assets with the same numbers, and
 * nothing of what happens there is meant for these. Returns a function to stop.
 */
export function onAssetChangedElsewhere(handler: (kind: string, data: unknown, path: string) => unknown): () => void {
	return onWindowMessage("asset-updated", (kind, data, path) => {
		const root = getProjectAssetsRootUrl();
		return root && `${path}/`.startsWith(root) ? handler(kind, data, path) : undefined;
	});
}
