import { files, paths } from "desktop-shell/page";
import { convertedExtensions } from "./model-converter/convert.ts";

export type ListFolder = (folder: string) => Promise<{ name: string; isFolder: boolean }[]>;

/** A model can refer to folders that only exist on its author's computer. */
export const listFolder: ListFolder = (folder) => files.list(folder).catch(() => []);

/** Shared by all look-ups of a model: most of its files are in one folder. */
export function listOnce(list: ListFolder): ListFolder {
	const known = new Map<string, ReturnType<ListFolder>>();
	return (folder) => {
		const entries = known.get(folder) ?? list(folder);
		known.set(folder, entries);
		return entries;
	};
}

/** The real name of a path below a folder. An exact match comes first, then one that ignores upper and lower case. */
async function findOnDisk(folder: string, [part, ...rest]: string[], list: ListFolder): Promise<string | null> {
	if (part === "..") {
		return findOnDisk(paths.dirname(folder), rest, list);
	}
	const entries = (await list(folder)).filter(({ isFolder }) => isFolder === rest.length > 0);
	const found = entries.find(({ name }) => name === part) ?? entries.find(({ name }) => name.toLowerCase() === part?.toLowerCase());
	const path = found && paths.join(folder, found.name);
	return path ? (rest.length > 0 ? findOnDisk(path, rest, list) : path) : null;
}

const splitPath = (name: string) => paths.normalize(name.replaceAll("\\", "/")).split("/").filter(Boolean);

/**
 * Many models refer to images and data by paths on the computer where they were made, while these files are now beside the model.
 * The names often come from systems that ignore case, and some are all in capitals.
 */
async function findBeside(folder: string, name: string, list: ListFolder): Promise<string | null> {
	const parts = splitPath(name);
	return (await findOnDisk(folder, parts, list)) ?? findOnDisk(folder, parts.slice(-1), list);
}

/**
 * In many kits, a folder beside that of the models holds their images. These are found by the end of the path on the other
 * computer, at least a folder and a name, below the nearest folder up to the project's "assets".
 */
async function findAround(folder: string, name: string, list: ListFolder): Promise<string | null> {
	const parts = splitPath(name).filter((part) => part !== "..");
	const [top = folder] = /^.*\/assets(?=\/|$)/.exec(folder) ?? [];
	for (let above = folder; above.length >= top.length; above = paths.dirname(above)) {
		for (let start = 0; start < parts.length - 1; start++) {
			const found = await findOnDisk(above, parts.slice(start), list);
			if (found) {
				return found;
			}
		}
	}
	return null;
}

/** Where the file is that a model refers to by this name. */
export async function findNamedFile(modelPath: string, name: string, list: ListFolder): Promise<string | null> {
	const folder = paths.dirname(modelPath);
	// The other formats have relative paths, and many kits have a "Textures/colormap.png" each.
	const isConverted = convertedExtensions.some((extension) => modelPath.toLowerCase().endsWith(extension));
	return (await findBeside(folder, name, list)) ?? (isConverted ? findAround(folder, name, list) : null);
}
