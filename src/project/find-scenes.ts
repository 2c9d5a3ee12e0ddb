import { files, paths } from "desktop-shell/page";
import { listFiles } from "./list-files.ts";

/** The folders of all scenes, wherever they lie in the project. Nothing below them is looked at. */
export const listSceneFolders = (projectFolder: string): Promise<string[]> =>
	files.glob("**/*.scene", { cwd: projectFolder, ignore: ["**/node_modules/**", "**/*.scene/*"], absolute: true });

/** All scenes of a project. `leftOut` are those that the user has excluded from the game. */
export async function findScenes(projectFolder: string): Promise<{ scenes: string[]; leftOut: string[] }> {
	const assets = paths.join(projectFolder, "assets");
	const found = [...(await listFiles(assets)).keys()].flatMap((name) => /^(.*\.scene)\/config\.json$/i.exec(name)?.[1] ?? []);
	const all = found.sort().map((name) => paths.join(assets, name));
	const areLeftOut = await Promise.all(
		all.map(async (scenePath) => {
			const attributes = await files.readJson<{ doNotExport?: boolean } | null>(paths.join(scenePath, "attributes.json")).catch(() => null);
			return attributes?.doNotExport === true;
		}),
	);
	return { scenes: all.filter((_, index) => !areLeftOut[index]), leftOut: all.filter((_, index) => areLeftOut[index]) };
}
