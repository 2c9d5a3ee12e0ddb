import { files, paths } from "desktop-shell/page";
import { projectConfiguration } from "../tools/project-configuration.ts";

/** Fails when no project is open. */
export function getProjectFolder(message = "No project is currently open."): string {
	if (!projectConfiguration.path) {
		throw new Error(message);
	}
	return paths.dirname(projectConfiguration.path);
}

export const getSceneName = (path: string): string => paths.basename(path).replace(/\.scene$/, "");

/** Installed packages and exported scenes aren't the project's own files. */
const ignored = ["**/node_modules/**", "**/.*", "**/.*/**", "public/scene/**"];

/** Paths, relative to the folder, of files whose names end like this. Also folders, unless `nodir` is set. */
export const findInProject = (folder: string, extensions: readonly string[], { nodir = false } = {}): Promise<string[]> =>
	files.glob(
		extensions.map((extension) => `**/*${extension}`),
		{ cwd: folder, nodir, ignore: ignored },
	);

/**
 * The absolute path for a path in the project that an agent gives. Paths outside the project are refused before anything is read,
 * also behind a link. `within`: a folder of the project that it must be in.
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

/** Also works for paths that don't exist yet: the links on the way to them count. */
async function isReallyInside(root: string, absolute: string): Promise<boolean> {
	const [realRoot, real] = await Promise.all([files.realPath(root), files.realPath(absolute)]);
	return paths.isInside(realRoot, real);
}
