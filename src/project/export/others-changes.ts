import type { EditorWindow } from "../../editor/editor-window.ts";
import { toast } from "../../ui/toaster.tsx";
import { isBehindFolder } from "../external-changes.ts";
import { getSceneFiles } from "../scene-files.ts";
import { withSceneLock } from "../scene-lock.ts";

/** Whether others have changed the open scene, as after a pull: its game won't show that. `isTold`: the user hears of it. */
export async function lacksOthersChanges({ layout: { preview, console } }: EditorWindow, isTold: boolean): Promise<boolean> {
	const { scene, loadedScenePath } = preview;
	if (!scene || !loadedScenePath) {
		return false;
	}
	const look = () => isBehindFolder(loadedScenePath, getSceneFiles(scene)).catch(() => false);
	// What this editor is still writing there looks like the work of others, so look again when nobody writes. It fails if another
	// application writes for too long.
	const isBehind = (await look()) && (await withSceneLock(loadedScenePath, look).catch(() => true));
	if (isBehind && isTold) {
		const text =
			"Others have changed this scene. Editor and game show it as it is here; save and open the scene again to see their changes.";
		console.warn(text);
		toast.warning(text);
	}
	return isBehind;
}
