import { basename, dirname, join, normalize } from "desktop-shell/paths";

/**
 * Of a link to a project file, as on a desktop, the file itself: the project is the folder in which that lies. Links to folders
 * on the way are how the user names them, and stay.
 */
export async function followProjectLink(path: string, realPath: (path: string) => Promise<string>): Promise<string> {
	try {
		const [folder, file] = await Promise.all([realPath(dirname(path)), realPath(path)]);
		return normalize(file) === join(normalize(folder), basename(path)) ? path : normalize(file);
	} catch {
		return path; // whoever reads it says what is wrong
	}
}
