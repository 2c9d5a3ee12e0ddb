import { files, paths } from "desktop-shell/page";
import { onScenePictureSavedObservable } from "../../tools/observables.ts";
import { encodePicture } from "../../tools/scene/screenshot.ts";
import { sendToMainProcess } from "../../tools/window-messages.ts";

/** How the assets browser shows the scene. */
export async function saveScenePicture(picture: HTMLCanvasElement, scenePath: string): Promise<void> {
	const png = await encodePicture(picture);
	await files.write(paths.join(scenePath, "preview.png"), new Uint8Array(await png.arrayBuffer()));
	onScenePictureSavedObservable.notify(scenePath);
	sendToMainProcess("main:asset-updated", "scene-picture", scenePath);
}
