import { files } from "desktop-shell/page";
import { getGamePath } from "../../export/exported-scene.ts";
import { findScenes } from "../find-scenes.ts";
import { IncompleteGameError, pack } from "./index.ts";

/**
 * Brings a game up to date before it starts or is built: what is generated isn't shared with colleagues. Players can do without a
 * texture that is missing, but not without a scene.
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
