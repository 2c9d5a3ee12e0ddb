import { files, paths } from "desktop-shell/page";
import type { MovedAssets } from "../../tools/asset-broadcasts.ts";
import { followPath } from "./follow-in-window.ts";

/** Updates the path of the scene with which the project opens. It may not be the open one. The rest of the file stays unchanged. */
export async function followInProjectFile(projectPath: string, news: MovedAssets): Promise<void> {
	const text = await files.readText(projectPath);
	const changed = text.replace(/("lastOpenedScene"\s*:\s*)("(?:[^"\\]|\\.)*")/g, (entry, name: string, value: string) => {
		const scenePath = paths.join(news.projectFolder, JSON.parse(value));
		const present = followPath(scenePath, news);
		return present === scenePath ? entry : `${name}${JSON.stringify(`/${paths.relative(news.projectFolder, present)}`)}`;
	});
	if (changed !== text) {
		await files.write(projectPath, changed);
	}
}
