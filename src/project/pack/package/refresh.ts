import { application, files } from "desktop-shell/page";
import { getGamePath } from "../../export/exported-scene.ts";
import { findScenes } from "../../find-scenes.ts";
import { IncompleteGameError, pack } from "./index.ts";

/**
 * Updates a project's game before it is started or built without the editor, because generated files aren't shared through git.
 * Only fails if a whole scene is missing, and not for single assets. A build must not have former versions of scenes either, nor may
 * one that nobody watches lack scripts.
 */
export async function refreshGame(projectFolder: string): Promise<void> {
	try {
		await pack(projectFolder, {
			onStepChanged: (step, { message, success }) => step === "scenes" && !success && console.log(`Generating ${message}`),
		});
	} catch (error) {
		const isBuild = application.env["CI"] !== undefined || application.env["npm_lifecycle_event"] === "build";
		const isIncomplete = error instanceof IncompleteGameError;
		if (!isIncomplete || (isBuild && error.lacksParts) || (await lacksScene(projectFolder))) {
			throw error;
		}
		console.warn("The game is incomplete: see above.");
	}
}

async function lacksScene(projectFolder: string): Promise<boolean> {
	const { scenes } = await findScenes(projectFolder);
	const areThere = await Promise.all(scenes.map((scenePath) => files.exists(getGamePath(projectFolder, scenePath))));
	return areThere.includes(false);
}
