import { files, paths } from "desktop-shell/page";

export const getExportFolder = (projectFolder: string): string => paths.join(projectFolder, "public/scene");

/** The name under which games load a scene: "my" for "my.level.scene". */
export const getExportedName = (scenePath: string): string => paths.basename(scenePath).split(".")[0]!;

/** The file from which games load a scene. */
export const getGamePath = (projectFolder: string, scenePath: string): string =>
	paths.join(getExportFolder(projectFolder), `${getExportedName(scenePath)}.korvale`);

/** The assets of all scenes lie beside the exported ones. */
export const isExportedName = (name: string): boolean => name !== "" && name.toLowerCase() !== "assets";

/** Takes a scene out of the game, unless one of these goes there by the same name. */
export async function removeExportedScene(projectFolder: string, scenePath: string, others: readonly string[]): Promise<void> {
	const name = getExportedName(scenePath);
	const hasTwin = others.some((other) => getExportedName(other).toLowerCase() === name.toLowerCase());
	if (hasTwin || !isExportedName(name)) {
		return;
	}
	const target = getExportFolder(projectFolder);
	for (const entry of [`${name}.korvale`, name]) {
		await files.removeTree(paths.join(target, entry), target);
	}
}
