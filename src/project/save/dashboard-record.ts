import { toast } from "sonner";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { tryGetProjectsFromLocalStorage, trySetProjectsInLocalStorage } from "../../tools/local-storage.ts";
import { getBase64SceneScreenshot } from "../../tools/scene/screenshot.ts";
import { sendToMainProcess } from "../../tools/window-messages.ts";

/** The store holds a few megabytes for all projects. */
const longestSide = 512;

/** Shows the saved project first on the dashboard, with a picture of its scene. */
export async function updateDashboardRecord(editor: EditorWindow): Promise<void> {
	const scene = editor.layout.preview.scene;
	const picture = scene && (await getBase64SceneScreenshot(scene));
	const preview = picture && (await shrinkPicture(picture));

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

async function shrinkPicture(dataUrl: string): Promise<string> {
	const image = new Image();
	image.src = dataUrl;
	await image.decode();
	const scale = Math.min(1, longestSide / Math.max(image.naturalWidth, image.naturalHeight));
	const canvas = document.createElement("canvas");
	canvas.width = Math.max(1, Math.round(image.naturalWidth * scale));
	canvas.height = Math.max(1, Math.round(image.naturalHeight * scale));
	canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
	return canvas.toDataURL("image/png");
}
