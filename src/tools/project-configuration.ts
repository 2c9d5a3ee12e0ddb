import { paths } from "desktop-shell/page";
import { Observable } from "korvale";

// Lives with the tools because they read it; the rest of the editor knows it as "project/configuration".

/** The project that is open in this window. */
export interface ProjectConfiguration {
	/** Absolute path of the project file, with "/" separators; absent while no project is open. */
	path: string | null;
	compressedTexturesEnabled: boolean;
}

export const projectConfiguration: ProjectConfiguration = { path: null, compressedTexturesEnabled: false };

/** Notified with the record each time a project is opened in this window. */
export const onProjectConfigurationChangedObservable = new Observable<ProjectConfiguration>();

/** The folder of the open project followed by "/", from which the paths of its assets are resolved. */
export function getProjectAssetsRootUrl(): string | null {
	const path = projectConfiguration.path;
	return path ? path.slice(0, path.lastIndexOf("/") + 1) : null;
}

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
