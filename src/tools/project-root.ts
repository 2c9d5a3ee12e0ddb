import { Observable } from "korvale";

// Works without a page, since the packer uses it, too.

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
