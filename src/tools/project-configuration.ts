import { paths } from "desktop-shell/page";
import { getProjectAssetsRootUrl } from "./project-root.ts";

// What needs no page stands in a file of its own.
export * from "./project-root.ts";

/** The path of a file that objects refer to by its path in the project. Null when no project is open. */
export function getAssetPath(name: string): string | null {
	if (paths.isAbsolute(name)) {
		return name;
	}
	const root = getProjectAssetsRootUrl();
	return root && root + name;
}

/** The path by which objects name a file: relative to the project, so that its folder can move. */
export function getAssetName(absolutePath: string): string {
	const root = getProjectAssetsRootUrl();
	return root && absolutePath.startsWith(root) ? absolutePath.slice(root.length) : absolutePath;
}
