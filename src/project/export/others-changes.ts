import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { toast } from "../../ui/toaster.tsx";
import { isBehindFolder } from "../external-changes.ts";
import { getSceneFiles } from "../scene-files.ts";
import { withSceneLock } from "../scene-lock.ts";
import { outdateGame } from "./outdated-games.ts";

/** The scene is exported as the user sees it, also after a pull. `exported` ends when its game is written. */
export async function tellOthersChanges({ state, layout: { preview, console } }: EditorWindow, exported: Promise<unknown>): Promise<void> {
	const { scene, loadedScenePath } = preview;
	if (!scene || !loadedScenePath) {
		return;
	}
	// What this editor is still writing there would look like the work of others.
	const isBehind = await withSceneLock(loadedScenePath, () => isBehindFolder(loadedScenePath, getSceneFiles(scene))).catch(() => false);
	if (isBehind) {
		const text = "Others have changed this scene. The game shows it as it is here; save and open the scene again to see their changes.";
		console.warn(text);
		toast.warning(text);
		// The export goes on when the game is stopped, and says at its end what it knows itself.
		await exported;
		await outdateGame(paths.dirname(state.projectPath!), loadedScenePath); // it has just been exported
	}
}
