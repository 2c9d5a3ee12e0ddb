import { basename, dirname, join, normalize } from "desktop-shell/paths";

/**
 * Resolves a link to a project file, such as one on the desktop: the project is the folder of the actual file. Links to folders
 * in the path are kept, as the user knows the project by them.
 */
export async function followProjectLink(path: string, realPath: (path: string) => Promise<string>): Promise<string> {
	try {
		const [folder, file] = await Promise.all([realPath(dirname(path)), realPath(path)]);
		return normalize(file) === join(normalize(folder), basename(path)) ? path : normalize(file);
	} catch {
		return path; // reading the file reports what is wrong
	}
}
