import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { tryGetProjectsFromLocalStorage, trySetProjectsInLocalStorage } from "../../tools/local-storage.ts";
import { getBase64SceneScreenshot } from "../../tools/scene/screenshot.ts";
import { sendToMainProcess } from "../../tools/window-messages.ts";

/** Cards are square. The store holds a few megabytes for all projects. */
const pictureSize = { width: 512, height: 512 };

/** Shows the saved project first on the dashboard, with a picture of its scene. */
export async function updateDashboardRecord(editor: EditorWindow): Promise<void> {
	const scene = editor.layout.preview.scene;
	const preview = scene && (await getBase64SceneScreenshot(scene, pictureSize));

	const projects = tryGetProjectsFromLocalStorage();
	const project = projects.find(({ absolutePath }) => absolutePath === editor.state.projectPath);
	if (!project) {
		return;
	}
	project.preview = preview ?? project.preview;
	project.updatedAt = new Date();
	if (trySetProjectsInLocalStorage(projects)) {
		sendToMainProcess("main:projects-changed");
	} else {
		toast.warning("The dashboard's list of projects could not be stored.");
	}
}
