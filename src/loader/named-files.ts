import { files, paths } from "desktop-shell/page";
import { decodeText, ListMaterialImages } from "korvale-loaders";
import { toSearched } from "../tools/to-searched.ts";
import { listGltfNames } from "./gltf-names.ts";
import { convertedExtensions } from "./model-converter/convert.ts";
import { findUsualEncoding } from "./usual-encoding.ts";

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
	const found = entries.find(({ name }) => name === part) ?? entries.find(({ name }) => toSearched(name) === toSearched(part!));
	const path = found && paths.join(folder, found.name);
	return path ? (rest.length > 0 ? findOnDisk(path, rest, list) : path) : null;
}

const splitPath = (name: string) => paths.normalize(name.replaceAll("\\", "/")).split("/").filter(Boolean);

/** Below the folder or the nearest one above it, up to `top`, that holds one of these paths. */
async function findAbove(folder: string, top: string, names: readonly string[][], list: ListFolder): Promise<string | null> {
	for (let above = folder; above.length >= top.length; above = paths.dirname(above)) {
		for (const parts of names) {
			const found = await findOnDisk(above, parts, list);
			if (found) {
				return found;
			}
		}
	}
	return null;
}

/** Scene files of the engine name images relative to themselves, or by their paths in the project. */
const findInProject = (folder: string, parts: string[], list: ListFolder): Promise<string | null> =>
	findAbove(folder, /^.+?(?=\/assets(\/|$))/.exec(folder)?.[0] ?? folder, [parts], list);

/**
 * In many kits, a folder beside that of the models holds their images. These are found by the end of the path on the other
 * computer, at least a folder and a name, below the nearest folder up to the project's "assets".
 */
function findAround(folder: string, parts: string[], list: ListFolder): Promise<string | null> {
	const known = parts.filter((part) => part !== "..");
	const ends = known.slice(0, -1).map((_, start) => known.slice(start));
	return findAbove(folder, /^.*\/assets(?=\/|$)/.exec(folder)?.[0] ?? folder, ends, list);
}

/**
 * Where the file is that a model refers to by this name. Many have paths of the computer where they were made, while these files
 * are now beside the model. The names often come from systems that ignore case, and some are all in capitals.
 */
export async function findNamedFile(modelPath: string, name: string, list: ListFolder): Promise<string | null> {
	const folder = paths.dirname(modelPath);
	const extension = paths.extname(modelPath).toLowerCase();
	const parts = splitPath(name);
	return (
		(await findOnDisk(folder, parts, list)) ??
		(extension === ".korvale" ? await findInProject(folder, parts, list) : null) ??
		(await findOnDisk(folder, parts.slice(-1), list)) ??
		// The other formats have relative paths, and many kits have a "Textures/colormap.png" each.
		(convertedExtensions.some((converted) => converted === extension) ? findAround(folder, parts, list) : null)
	);
}

const shownImages = [".png", ".jpg", ".jpeg", ".webp", ".tga", ".bmp", ".gif", ".avif", ".svg", ".exr", ".ktx", ".ktx2"];

/** Many kits name their painter's originals, such as "wall.psd", and have "wall.png" beside them. */
export async function findNamedImage(modelPath: string, name: string, list: ListFolder): Promise<string | null> {
	const extension = paths.extname(name);
	const named = await findNamedFile(modelPath, name, list);
	if (!extension || (named && shownImages.includes(extension.toLowerCase()))) {
		return named;
	}
	for (const other of shownImages) {
		const found = await findNamedFile(modelPath, name.slice(0, -extension.length) + other, list);
		if (found) {
			return found;
		}
	}
	return named;
}

const decoder = new TextDecoder();

/** The names in a file, by its extension. Other formats can only be asked through their loaders. */
const readers: Record<string, (bytes: Uint8Array) => string[]> = {
	".gltf": (bytes) => listGltfNames(decoder.decode(bytes)),
	".glb": (bytes) => {
		const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(12, true);
		return listGltfNames(decoder.decode(bytes.subarray(20, 20 + length)));
	},
	".obj": (bytes) => [...decodeText(bytes, findUsualEncoding()).matchAll(/^[ \t]*mtllib[ \t]+(.*\S)/gm)].map(([, name]) => name!),
	".mtl": (bytes) => ListMaterialImages(decodeText(bytes, findUsualEncoding())),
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
