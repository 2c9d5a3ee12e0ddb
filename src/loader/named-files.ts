import { files, paths } from "desktop-shell/page";
import { ListMaterialImages } from "korvale-loaders";
import { listGltfNames } from "./gltf-names.ts";
import { convertedExtensions } from "./model-converter/convert.ts";

// Which files a model refers to, and where they are.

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

const decoder = new TextDecoder();

/** The names in a file, by its extension. Other formats can only be asked through their loaders. */
const readers: Record<string, (bytes: Uint8Array) => string[]> = {
	".gltf": (bytes) => listGltfNames(decoder.decode(bytes)),
	".glb": (bytes) => {
		const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(12, true);
		return listGltfNames(decoder.decode(bytes.subarray(20, 20 + length)));
	},
	".obj": (bytes) => [...decoder.decode(bytes).matchAll(/^[ \t]*mtllib[ \t]+(.*\S)/gm)].map(([, name]) => name!),
	".mtl": (bytes) => ListMaterialImages(decoder.decode(bytes)),
};

/**
 * The files that a model refers to, also through its material files: by the names that it has for them, each with its path. Null
 * if there is no such file.
 */
export async function listNamedFiles(modelPath: string, list = listOnce(listFolder)): Promise<Map<string, string | null>> {
	const found = new Map<string, string | null>();
	const addFrom = async (path: string) => {
		const read = readers[paths.extname(path).toLowerCase()];
		for (const name of read?.(await files.read(path)) ?? []) {
			const named = await findNamedFile(modelPath, name, list);
			const isNew = !found.has(name);
			found.set(name, named);
			if (named && isNew) {
				await addFrom(named);
			}
		}
	};
	await addFrom(modelPath).catch((error) => console.warn(`"${modelPath}" can't be searched for the files that it needs:`, error));
	return found;
}
