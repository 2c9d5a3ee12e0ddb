import type { EditorWindow } from "../editor/editor-window.ts";
import { followInWindow } from "../project/moves/follow-in-window.ts";
import { waitForVideo } from "../tools/activity.ts";
import { type MovedAssets, onAssetChangedElsewhere } from "../tools/asset-broadcasts.ts";
import type { ConsoleLine } from "../tools/console-lines.ts";
import { onScenePreviewSavedObservable } from "../tools/observables.ts";
import { getAssetName } from "../tools/project-configuration.ts";
import { reasonOf } from "../tools/reason.ts";
import { noteOtherEdit, onEditedObservable } from "../tools/undoredo.ts";
import { listAssetNames } from "./index.ts";
import { getAssetKind, getKindOfName } from "./kind.ts";

export interface ReloadedAsset {
	/** In the project. */
	path: string;
	/** Null for files that the scene doesn't use. */
	type: string | null;
	/** How many objects of the scene show the new version. */
	reloaded: number;
}

export const getReloadableAssetType = (path: string): string | null => getAssetKind(path)?.reload?.type ?? null;

/** A path outside the project stays absolute. */
export const getProjectRelativePath = (absolutePath: string): string => getAssetName(absolutePath.replaceAll("\\", "/"));

/** Updates the open scene after a file has changed on the disk. If the file can't be read, the scene stays as it is and this rejects. */
export async function reloadAsset(editor: EditorWindow, absolutePath: string): Promise<ReloadedAsset> {
	const { type = null, fromFile } = getAssetKind(absolutePath)?.reload ?? {};
	const reloaded = (await fromFile?.(editor, absolutePath.replaceAll("\\", "/"))) ?? 0;
	if (type === "mesh" && reloaded > 0) {
		noteOtherEdit({ isFromElsewhere: true }); // the scene's files hold the meshes themselves
	} else {
		tellPanels(reloaded);
	}
	return { path: getProjectRelativePath(absolutePath), type, reloaded };
}

function tellPanels(reloaded: unknown): void {
	if (typeof reloaded === "number" && reloaded > 0) {
		onEditedObservable.notify({ isShown: false, isFromElsewhere: true });
	}
}

/** Messages about other things than a saved asset. */
const others = new Map<string, (editor: EditorWindow, data: never) => unknown>([
	["scene-preview", (_: EditorWindow, scenePath: string) => onScenePreviewSavedObservable.notify(scenePath)],
	["console", ({ layout }: EditorWindow, { level, text }: ConsoleLine) => layout.console[level](text)],
	["moved", (editor: EditorWindow, news: MovedAssets) => followInWindow(editor, news)],
]);

const findFollower = (type: string) =>
	others.get(type) ??
	listAssetNames()
		.map((name) => getKindOfName(name)?.reload)
		.find((reload) => reload?.type === type)?.fromNews;

/** What other windows save, this one shows. Returns a function to stop. */
export function followOtherWindows(editor: EditorWindow): () => void {
	return onAssetChangedElsewhere(async (type, data) => {
		await waitForVideo();
		try {
			tellPanels(await findFollower(type)?.(editor, data as never)); // each takes what the window sends that saves such assets
		} catch (error) {
			editor.layout.console.error(`This scene can't show what another window has saved: ${reasonOf(error)}`);
		}
	});
}
