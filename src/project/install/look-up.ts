import { files, paths } from "desktop-shell/page";

/**
 * Whether a package is installed at exactly this version. Workspaces keep packages above their projects: the nearest
 * folder that has the package decides.
 */
export async function isPackageInstalled(projectFolder: string, name: string, version: string): Promise<boolean> {
	for (let folder = projectFolder; ; folder = paths.dirname(folder)) {
		const manifest = await files.readJson<{ version?: string }>(paths.join(folder, "node_modules", name, "package.json")).catch(() => null);
		if (manifest) {
			return manifest.version === version;
		}
		if (paths.dirname(folder) === folder) {
			return false;
		}
	}
}
