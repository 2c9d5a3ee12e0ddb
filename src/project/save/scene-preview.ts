import { files, paths } from "desktop-shell/page";
import { broadcastAssetChange } from "../../tools/asset-broadcasts.ts";
import { onScenePreviewSavedObservable } from "../../tools/observables.ts";
import { encodePng } from "../../tools/scene/screenshot.ts";

/** How the assets browser shows the scene. */
export async function saveScenePreview(canvas: HTMLCanvasElement, scenePath: string): Promise<void> {
	const png = await encodePng(canvas);
	await files.write(paths.join(scenePath, "preview.png"), new Uint8Array(await png.arrayBuffer()));
	onScenePreviewSavedObservable.notify(scenePath);
	broadcastAssetChange("scene-preview", scenePath);
}
