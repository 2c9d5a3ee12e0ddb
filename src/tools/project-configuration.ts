import { paths } from "desktop-shell/page";
import { getProjectAssetsRootUrl } from "./project-root.ts";

// What needs no page stands in a file of its own.
export * from "./project-root.ts";

/** Where the file lies that objects name by its path in the project. Null for those in no open project. */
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
