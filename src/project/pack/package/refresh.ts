import { files } from "desktop-shell/page";
import { getGamePath } from "../../export/exported-scene.ts";
import { findScenes } from "../../find-scenes.ts";
import { IncompleteGameError, pack } from "./index.ts";

/**
 * Updates a project's game before it is started or built without the editor, because generated files aren't shared through git.
 * Only fails if a whole scene is missing, and not for single assets.
 */
export async function refreshGame(projectFolder: string): Promise<void> {
	try {
		await pack(projectFolder, {
			onStepChanged: (step, { message, success }) => step === "scenes" && !success && console.log(`Generating ${message}`),
		});
	} catch (error) {
		if (!(error instanceof IncompleteGameError) || (await lacksScene(projectFolder))) {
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
