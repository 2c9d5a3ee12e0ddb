import type { EditorWindow } from "../../editor/editor-window.ts";
import {
	type DashboardProjectEntry,
	tryAddProjectToLocalStorage,
	tryGetProjectsFromLocalStorage,
	trySetProjectsInLocalStorage,
} from "../../tools/local-storage.ts";
import { readBlobAsDataUrl } from "../../tools/tools.ts";
import { sendToMainProcess } from "../../tools/window-messages.ts";
import { toast } from "../../ui/toaster.tsx";

/** Cards are square. The store holds a few megabytes for all projects. */
const cardSize = 512;

/** The middle of the image. */
async function makeCard(canvas: HTMLCanvasElement): Promise<string> {
	const { width, height } = canvas;
	const side = Math.min(width, height);
	const card = new OffscreenCanvas(cardSize, cardSize);
	const context = card.getContext("2d")!; // every page has it
	context.imageSmoothingQuality = "high";
	context.drawImage(canvas, (width - side) / 2, (height - side) / 2, side, side, 0, 0, cardSize, cardSize);
	return readBlobAsDataUrl(await card.convertToBlob({ type: "image/webp" }));
}

/** Users also open projects that the dashboard doesn't know, such as a colleague's. Next time, they find them there. */
export function listOnDashboard(projectPath: string): void {
	const isListed = tryGetProjectsFromLocalStorage().some(({ absolutePath }) => absolutePath === projectPath);
	if (!isListed && tryAddProjectToLocalStorage(projectPath)) {
		sendToMainProcess("main:projects-changed");
	}
}

/** Shows the saved project first on the dashboard, with a thumbnail of its scene. Without a new one it keeps the old. */
export async function updateDashboardRecord(editor: EditorWindow, canvas: HTMLCanvasElement | null): Promise<void> {
	const preview = canvas && (await makeCard(canvas));

	const projects = tryGetProjectsFromLocalStorage();
	const project = projects.find(({ absolutePath }) => absolutePath === editor.state.projectPath);
	if (!project) {
		return;
	}
	project.preview = preview ?? project.preview;
	project.updatedAt = new Date();
	if (storeWithoutOldestPictures(projects)) {
		sendToMainProcess("main:projects-changed");
	} else {
		toast.warning("The dashboard's list of projects could not be stored.");
	}
}

/** If there is no room for all pictures, those of the projects that were saved longest ago go. */
function storeWithoutOldestPictures(projects: DashboardProjectEntry[]): boolean {
	const byAge = projects.filter(({ preview }) => preview).sort((a, b) => Number(a.updatedAt) - Number(b.updatedAt));
	while (!trySetProjectsInLocalStorage(projects)) {
		const oldest = byAge.shift();
		if (!oldest) {
			return false;
		}
		delete oldest.preview;
	}
	return true;
}
