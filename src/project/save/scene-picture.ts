import { files, paths } from "desktop-shell/page";
import { tellOtherWindows } from "../../tools/asset-news.ts";
import { onScenePictureSavedObservable } from "../../tools/observables.ts";
import { encodePicture } from "../../tools/scene/screenshot.ts";

/** How the assets browser shows the scene. */
export async function saveScenePicture(picture: HTMLCanvasElement, scenePath: string): Promise<void> {
	const png = await encodePicture(picture);
	await files.write(paths.join(scenePath, "preview.png"), new Uint8Array(await png.arrayBuffer()));
	onScenePictureSavedObservable.notify(scenePath);
	tellOtherWindows("scene-picture", scenePath);
}
