import { files, paths } from "desktop-shell/page";
import { projectConfiguration } from "../tools/project-configuration.ts";

/** Fails when nothing is open. */
export function getProjectFolder(message = "No project is currently open."): string {
	if (!projectConfiguration.path) {
		throw new Error(message);
	}
	return paths.dirname(projectConfiguration.path);
}

/** Neither what is installed nor what the editor has exported is the project's own. */
const ignored = ["**/node_modules/**", "**/.*", "**/.*/**", "public/scene/**"];

/** Files, and without `nodir` folders, whose names end like this, relative to the folder. */
export const findInProject = (folder: string, extensions: readonly string[], { nodir = false } = {}): Promise<string[]> =>
	files.glob(
		extensions.map((extension) => `**/*${extension}`),
		{ cwd: folder, nodir, ignore: ignored },
	);

/**
 * The absolute path of what an agent names by its path in the project. What lies outside is refused before anything is read,
 * also behind a link. `within`: a folder of the project that it must lie in.
 */
export async function resolveProjectPath(path: unknown, within = ""): Promise<string> {
	const root = paths.join(getProjectFolder(), within);
	const given = typeof path === "string" ? path.replaceAll("\\", "/") : "";
	const absolute = given && paths.normalize(paths.isAbsolute(given) ? given : paths.join(getProjectFolder(), given));
	if (!absolute || !paths.isInside(root, absolute) || !(await isReallyInside(root, absolute))) {
		throw new Error(`"${path}" is not a path inside ${within ? `the folder "${within}" of ` : ""}the project.`);
	}
	return absolute;
}

/** Also for what isn't there yet: the links on the way to it count. */
async function isReallyInside(root: string, absolute: string): Promise<boolean> {
	const [realRoot, real] = await Promise.all([files.realPath(root), files.realPath(absolute)]);
	return paths.isInside(realRoot, real);
}
