import { paths } from "desktop-shell/page";
import { listSceneFolders } from "../find-scenes.ts";
import { readAnew, readNumberedFiles, separate, whileNumberedFilesRest } from "../numbered-files.ts";
import { renumberScene } from "../renumber-scene.ts";

/**
 * If a room was copied in a file manager, its scene goes on with the materials that were copied along: those that lie to it as their
 * originals do to the first scene. Call it before the scene's files are read, while nobody else changes them. Links don't: they never
 * write the scene that they show, and there may be many.
 */
export async function adoptCopies(projectPath: string, scenePath: string): Promise<void> {
	const scenes = await listSceneFolders(projectPath);
	const twins = new Set(scenes.filter((path) => path !== scenePath && paths.basename(path) === paths.basename(scenePath)));
	if (twins.size === 0) {
		return;
	}
	await whileNumberedFilesRest(projectPath, async () => {
		const numbers = new Map<unknown, unknown>();
		for (const [number, [original, ...copies]] of await readNumberedFiles(projectPath, ".material", [])) {
			const getTwin = ({ path }: { path: string }) =>
				paths.join(paths.dirname(original!.path), paths.relative(paths.dirname(path), scenePath)); // each number has a file
			const own = copies.find((copy) => twins.has(getTwin(copy)));
			own && numbers.set(number, (await separate(await readAnew(own))).uniqueId);
		}
		numbers.size > 0 && (await renumberScene(scenePath, numbers));
	});
}
